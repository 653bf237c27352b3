import type { ReactNode } from 'react';
import { classes } from '../kit/classes';
import { useSettingsStore } from '../stores/settingsStore';
import { SidebarQuickActions } from '../workspace/SidebarQuickActions';
import { WindowsAppMenu } from './WindowsAppMenu';

/** The frame of a side page: its title and actions over the sheet. */
export function WorkspacePageLayout({
  title,
  actions,
  children,
}: {
  readonly title: ReactNode;
  readonly actions?: ReactNode;
  readonly children: ReactNode;
}) {
  const isSidebarCollapsed = useSettingsStore((settings) => settings.isLeftSidebarCollapsed);
  return (
    <section className="side-page">
      <header className={classes('head', isSidebarCollapsed && 'is-window-start')}>
        {isSidebarCollapsed && <SidebarQuickActions divided />}
        <h1 className="cut">{title}</h1>
        <span className="grow" />
        {actions}
        <WindowsAppMenu />
      </header>
      <main className="sheet side-page-sheet">{children}</main>
    </section>
  );
}

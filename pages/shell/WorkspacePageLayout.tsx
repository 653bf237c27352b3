import type { ReactNode } from 'react';
import { classes } from '../kit/classes';
import { useSettingsStore } from '../stores/settingsStore';
import { SidebarQuickActions } from '../workspace/SidebarQuickActions';
import { WindowsAppMenu } from './WindowsAppMenu';

/** The frame of a side page: its title, or its tabs, and its actions over the sheet. */
export function WorkspacePageLayout({
  title,
  tabs,
  actions,
  children,
}: {
  readonly title?: ReactNode;
  readonly tabs?: ReactNode;
  readonly actions?: ReactNode;
  readonly children: ReactNode;
}) {
  const isSidebarCollapsed = useSettingsStore((settings) => settings.isLeftSidebarCollapsed);
  return (
    <section className="side-page">
      <header className={classes('head', isSidebarCollapsed && 'is-window-start')}>
        {isSidebarCollapsed && <SidebarQuickActions divided />}
        {tabs ?? <h1 className="cut">{title}</h1>}
        <span className="grow" />
        {actions}
        <WindowsAppMenu />
      </header>
      <main className="sheet side-page-sheet">{children}</main>
    </section>
  );
}

import { type ReactNode, useLayoutEffect, useRef } from 'react';
import { classes } from '../kit/classes';
import { useSettingsStore } from '../stores/settingsStore';
import { SidebarQuickActions } from '../workspace/SidebarQuickActions';
import { WindowsAppMenu } from './WindowsAppMenu';

/** The frame of a side page: its title, or its tabs, and its actions over the sheet. */
export function WorkspacePageLayout({
  title,
  note,
  tabs,
  actions,
  children,
}: {
  readonly title?: ReactNode;
  /** A quiet word beside the title. */
  readonly note?: string;
  readonly tabs?: ReactNode;
  readonly actions?: ReactNode;
  readonly children: ReactNode;
}) {
  const isSidebarCollapsed = useSettingsStore((settings) => settings.isLeftSidebarCollapsed);
  const sheet = useRef<HTMLElement>(null);
  // Opened by its keys, a page takes the place of the field in which the author was.
  useLayoutEffect(() => {
    if (document.activeElement === document.body) sheet.current?.focus();
  }, []);
  return (
    <section className="side-page">
      <header className={classes('head', isSidebarCollapsed && 'is-window-start')}>
        {isSidebarCollapsed && <SidebarQuickActions divided />}
        {tabs ?? <h1 className="cut">{title}</h1>}
        {note && <span className="head-note cut">{note}</span>}
        <span className="grow" />
        {actions}
        <WindowsAppMenu />
      </header>
      <main ref={sheet} tabIndex={-1} className="sheet side-page-sheet">
        {children}
      </main>
    </section>
  );
}

import { AccountCorner } from '../account/AccountCorner';
import { useSettingsStore } from '../stores/settingsStore';
import { SidebarQuickActions } from './SidebarQuickActions';
import { NavigationMenu } from './sidebar/NavigationMenu';
import { ProjectList } from './sidebar/ProjectList';
import { UpdatePill } from './sidebar/UpdatePill';

/** The left column of the window: where to go, the author's works, and the account. */
export function WorkspaceSidebar() {
  const isCollapsed = useSettingsStore((settings) => settings.isLeftSidebarCollapsed);
  return (
    <aside className="sidebar" id="workspace-sidebar" inert={isCollapsed}>
      <div className="side-head">
        <SidebarQuickActions />
        <span className="grow" />
        <UpdatePill />
      </div>
      <NavigationMenu />
      <ProjectList />
      <div className="side-foot">
        <AccountCorner />
      </div>
    </aside>
  );
}

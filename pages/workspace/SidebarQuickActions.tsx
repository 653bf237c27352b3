import { PanelLeft } from 'lucide-react';
import { IconButton } from '../kit/Button';
import { useSettingsStore } from '../stores/settingsStore';

/** Stands in the sidebar's head, and in the header of the page while the sidebar is away. */
export function SidebarQuickActions({ divided = false }: { readonly divided?: boolean }) {
  const isCollapsed = useSettingsStore((settings) => settings.isLeftSidebarCollapsed);
  const toggle = useSettingsStore((settings) => settings.toggleLeftSidebar);
  return (
    <div className={divided ? 'quick-actions is-divided' : 'quick-actions'}>
      <IconButton
        icon={PanelLeft}
        title={isCollapsed ? '显示左侧面板' : '隐藏左侧面板'}
        onClick={toggle}
      />
    </div>
  );
}

import { PanelLeft, Search } from 'lucide-react';
import { IconButton } from '../kit/Button';
import { wasPointerLast } from '../kit/lastPress';
import { withShortcutHint } from '../kit/shortcuts';
import { useSettingsStore } from '../stores/settingsStore';

/** Stands in the sidebar's head, and in the header of the page while the sidebar is away. */
export function SidebarQuickActions({ divided = false }: { readonly divided?: boolean }) {
  const isCollapsed = useSettingsStore((settings) => settings.isLeftSidebarCollapsed);
  const isSearching = useSettingsStore((settings) => settings.isConversationSearchOpen);
  const { toggleLeftSidebar, setConversationSearchOpen } = useSettingsStore.getState();
  const toggle = () => {
    toggleLeftSidebar();
    // After a press by mouse, a blank would press it once more.
    if (wasPointerLast()) return;
    // The same button stands in the other bar now.
    const other = `${isCollapsed ? '.sidebar' : '.head'} .quick-actions > *`;
    setTimeout(() => document.querySelector<HTMLElement>(other)?.focus());
  };
  return (
    <div
      className={divided ? 'quick-actions is-divided' : 'quick-actions'}
      role="toolbar"
      aria-label="工作区快捷栏"
    >
      <IconButton
        icon={PanelLeft}
        title={isCollapsed ? '显示左侧面板' : '隐藏左侧面板'}
        aria-controls="workspace-sidebar"
        aria-expanded={!isCollapsed}
        onClick={toggle}
      />
      <IconButton
        icon={Search}
        title={withShortcutHint('搜索', 'conversationSearch')}
        aria-label="搜索"
        aria-haspopup="dialog"
        aria-expanded={isSearching}
        onClick={() => setConversationSearchOpen(true)}
      />
    </div>
  );
}

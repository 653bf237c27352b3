import { PanelRight } from 'lucide-react';
import { IconButton } from '../kit/Button';
import { useConversationStore } from '../stores/conversationStore';
import { useSettingsStore } from '../stores/settingsStore';

/** The line above the conversation and the right panel. */
export function WorkspaceHeader() {
  const conversation = useConversationStore(({ selectedConversation }) => selectedConversation);
  const toggleRightPanel = useConversationStore((store) => store.toggleRightPanel);
  const isPanelCollapsed = useSettingsStore((settings) => settings.isRightPanelCollapsed);
  return (
    <>
      <header className="head">
        <h1 className="cut">{conversation?.title ?? '构思阶段'}</h1>
        <span className="grow" />
        {isPanelCollapsed && (
          <IconButton icon={PanelRight} title="展开右侧面板" onClick={toggleRightPanel} />
        )}
      </header>
      <header className="head head-panel" inert={isPanelCollapsed}>
        <span className="grow" />
        <IconButton icon={PanelRight} title="收起右侧面板" onClick={toggleRightPanel} />
      </header>
    </>
  );
}

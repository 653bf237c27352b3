import { baseName } from '../../shared/paths';
import { useConversationStore } from './conversationStore';
import { errorText } from './errorText';
import { useWorkspaceStore } from './workspaceStore';

/** Shows a file of the work beside the conversation, or says why it cannot. */
export function openProjectFile(path: string, isLinked = false): void {
  const { openRightPanel, openFile, showNotice } = useConversationStore.getState();
  openRightPanel();
  openFile({ kind: 'file', name: baseName(path), path, isLinked }).catch((error) =>
    showNotice('打开文件失败', errorText(error, `无法打开 ${path}`)),
  );
}

/** The same for a file that a text names: what the author has open stays in its own tab. */
export function openLinkedFile(path: string): void {
  useWorkspaceStore.getState().addRightPanelFileTab({ revealFileTree: false });
  openProjectFile(path, true);
}

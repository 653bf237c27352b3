import { baseName } from '../../shared/paths';
import { useConversationStore } from './conversationStore';
import { errorText } from './errorText';
import { useWorkspaceStore } from './workspaceStore';

/** Shows a file of the work beside the conversation, or says why it cannot; answers whether it does. */
export async function openProjectFile(path: string, isLinked = false): Promise<boolean> {
  const { openRightPanel, openFile, showNotice } = useConversationStore.getState();
  openRightPanel();
  try {
    await openFile({ kind: 'file', name: baseName(path), path, isLinked });
    return true;
  } catch (error) {
    showNotice('打开文件失败', errorText(error, `无法打开 ${path}`));
    return false;
  }
}

/** Agents name files from the top of the work on, also in a report that lies in a folder. */
function placeOf(linked: string): string {
  const files = new Set(useConversationStore.getState().referenceFiles.map(({ path }) => path));
  const places = linked.split('/').map((_, i, names) => names.slice(i).join('/'));
  return places.find((place) => files.has(place)) ?? linked;
}

/** The same for a file that a text names: what the author has open stays in its own tab. */
export async function openLinkedFile(linked: string): Promise<void> {
  const path = placeOf(linked);
  const workspace = useWorkspaceStore.getState;
  const before = workspace().activeRightPanelTabId;
  const tab = workspace().addRightPanelFileTab({ revealFileTree: false });
  if (await openProjectFile(path, true)) return;
  // The author may have turned to another one meanwhile.
  const isShown = workspace().activeRightPanelTabId === tab;
  workspace().closeRightPanelTab(tab);
  if (isShown && before) workspace().setActiveRightPanelTab(before);
}

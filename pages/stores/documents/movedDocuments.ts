import { baseName } from '../../../shared/paths';
import type { ProjectFileChange } from '../../../shared/records/file';
import type { OpenFile } from '../rightPanelTabs';
import { useWorkspaceStore } from '../workspaceStore';
import { forgetFiles, keepDraft } from './keptDrafts';
import { typedDraft } from './openDocument';
import { collectTyping } from './typing';

/** Where a document went: the run took it away, and made one file that says the same. */
function newPlaceOf(
  { path, content }: OpenFile,
  changes: readonly ProjectFileChange[],
): string | undefined {
  const isGone = changes.some((change) => change.action === 'delete' && change.path === path);
  if (!isGone || content.trim() === '') return undefined;
  const same = changes.filter(
    ({ action, nextContent }) => action === 'create' && nextContent === content,
  );
  const namesake = same.find((change) => baseName(change.path) === baseName(path));
  return (namesake ?? (same.length === 1 ? same[0] : undefined))?.path;
}

/**
 * A document that the agent has moved stays open, with all that is typed into it: saved where it was, it
 * would come to stand in the work twice.
 */
export async function followMoves(
  projectId: string,
  changes: readonly ProjectFileChange[],
): Promise<void> {
  const workspace = () => useWorkspaceStore.getState();
  if (workspace().selectedProjectId !== projectId) return;
  for (const { selectedFile } of workspace().rightPanelTabs.filter((tab) => tab.kind === 'files')) {
    const to = selectedFile && newPlaceOf(selectedFile, changes);
    if (!to) continue;
    collectTyping();
    // Of two texts, the one that lost its file waits where it is until its author puts it back.
    if (typedDraft(selectedFile.path) && typedDraft(to)) continue;
    workspace().moveDocument(selectedFile.path, to);
    const typed = typedDraft(to);
    if (typed?.selectedFile) {
      // It may have been open at its new place already.
      workspace().reloadOpenFile(typed.selectedFile, typed.draftFileContent);
      await keepDraft(projectId, typed).catch(() => {});
    }
    // What stays is of no file any more, and the agent's work is done all the same.
    await forgetFiles(projectId, (path) => path === selectedFile.path).catch(() => {});
  }
}

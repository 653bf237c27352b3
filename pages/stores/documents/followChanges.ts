import { normalizeRelativeProjectPathForComparison as comparable } from '../../../shared/paths';
import { useWorkspaceStore } from '../workspaceStore';
import { drafts, followDisk, isGone, typedDraft } from './openDocument';
import { collectTyping } from './typing';

const workspace = () => useWorkspaceStore.getState();

/** The open documents follow what was done to their files; one that is gone is closed, unless it holds unsaved words. */
export async function followChanges(projectId: string, paths: readonly string[]): Promise<void> {
  const isSelected = () => workspace().selectedProjectId === projectId;
  const changed = new Set(paths.map(comparable));
  const isChanged = (path = '') => changed.has(comparable(path));
  const open = drafts().flatMap(({ selectedFile }) => selectedFile?.path ?? []);
  if (!isSelected()) return;
  for (const path of new Set(open.filter(isChanged))) {
    if (!(await isGone(projectId, path).catch(() => false))) continue;
    collectTyping();
    if (isSelected() && !typedDraft(path)) workspace().closeFiles((file) => file === path);
  }
  if (isSelected() && isChanged(workspace().selectedFile?.path)) await followDisk();
}

import { baseName } from '../../../shared/paths';
import type { ProjectFileChange, ProjectFileEntry } from '../../../shared/records/file';
import { bridge } from '../../bridge/bridge';
import type { OpenFile } from '../rightPanelTabs';
import { useWorkspaceStore } from '../workspaceStore';
import { forgetFiles, keepDraft } from './keptDrafts';
import { drafts, typedDraft } from './openDocument';
import { collectTyping } from './typing';

type Change = Pick<ProjectFileChange, 'action' | 'path' | 'nextContent'>;

/**
 * Where a document went: it was taken away, and one other file has come to say the same. Where chapters are
 * numbered anew, that is the next one.
 */
function newPlaceOf({ path, content }: OpenFile, changes: readonly Change[]): string | undefined {
  const isGone = changes.some((change) => change.action === 'delete' && change.path === path);
  if (!isGone || content.trim() === '') return undefined;
  const same = changes.filter(
    ({ action, nextContent }) => action !== 'delete' && nextContent === content,
  );
  const namesake = same.find((change) => baseName(change.path) === baseName(path));
  return (namesake ?? (same.length === 1 ? same[0] : undefined))?.path;
}

const workspace = () => useWorkspaceStore.getState();

/**
 * A document that was moved stays open, with all that is typed into it: saved where it was, it would come
 * to stand in the work twice.
 */
export async function followMoves(projectId: string, changes: readonly Change[]): Promise<void> {
  if (workspace().selectedProjectId !== projectId) return;
  for (const { selectedFile } of drafts()) {
    const to = selectedFile && newPlaceOf(selectedFile, changes);
    if (!to) continue;
    collectTyping();
    // Of two texts, the one that lost its file waits where it is until its author puts it back.
    const there = typedDraft(to);
    const isOther = there?.selectedFile?.content !== selectedFile.content;
    if (there && (isOther || typedDraft(selectedFile.path))) continue;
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

const bytesOf = (text = ''): number => new TextEncoder().encode(text).length;

/**
 * Authors rename and move their chapters in other programs, with these open here. `before` are the files as
 * they were last listed: an older copy that says the same is no new place. Without the files as they are
 * `now`, the open document is what somebody misses.
 */
export async function followRenames(
  before: readonly ProjectFileEntry[],
  now?: readonly ProjectFileEntry[],
): Promise<void> {
  const { selectedProjectId: projectId, selectedFile } = workspace();
  const known = new Map(before.map(({ path, updatedAt }) => [path, updatedAt]));
  if (!projectId || (!now && !known.has(selectedFile?.path ?? ''))) return;
  const files = now ?? (await bridge.listFiles(projectId, '', false, true));
  const present = new Set(files.map(({ path }) => path));
  const gone = before.filter(({ path }) => !present.has(path)).map(({ path }) => path);
  const isMissed = drafts().some((tab) => gone.includes(tab.selectedFile?.path ?? ''));
  // The work is away with its disk, and comes back as it was.
  if (files.length === 0 || !isMissed) return;
  const sizes = new Set(drafts().map((tab) => bytesOf(tab.selectedFile?.content)));
  // A folder has no size, and an empty tab no text.
  const isNew = ({ path, size = 0, updatedAt }: ProjectFileEntry) =>
    size > 0 && sizes.has(size) && !(known.has(path) && known.get(path) === updatedAt);
  const created = await Promise.all(
    files.filter(isNew).map(({ path }) => bridge.readFile(projectId, path)),
  );
  await followMoves(projectId, [
    ...gone.map((path): Change => ({ action: 'delete', path })),
    ...created.map(
      ({ path, content }): Change => ({ action: 'create', path, nextContent: content }),
    ),
  ]);
  if (!now) workspace().bumpFileTreeRefresh();
}

import type { KeptDraft } from '../../../shared/records/draft';
import { bridge } from '../../bridge/bridge';
import { projectCapabilities } from '../../cloud/cloudIds';
import { type Draft, hasUnsavedDraft, isSameDocument, type OpenFile } from '../rightPanelTabs';
import { forgetSaves, type OwnWords, overwrittenWords, pathsSavedMeanwhile } from './agentAtWork';
import { canBeSaved, lastSaved } from './saveDraft';
import { dismissUnsaved } from './unsavedNotice';

/** How often a draft was kept or forgotten. */
let changes = 0;

/** What was last kept of each document, or is on its way into it; nothing, where that was let go of. */
const newest = new Map<string, Draft | undefined>();
/** What a full disk did not take: it stands in this page alone, until there is room. */
const refused = new Map<string, { readonly projectId: string; readonly draft: KeptDraft }>();
const keyOf = (projectId: string, path: string) => `${projectId}:${path}`;

export async function forgetDraft(projectId: string, path: string): Promise<void> {
  const key = keyOf(projectId, path);
  dismissUnsaved(path);
  changes += 1;
  // The disk may be about to refuse it once more.
  newest.set(key, undefined);
  refused.delete(key);
  // What stays too long is offered once more, and no harm done.
  await bridge.forgetDraft(projectId, 'document', path).catch(() => {});
}

/** Whether this text is no longer kept, or a newer one on its way to where it was. */
export function isOutdated(projectId: string, { selectedFile, draftFileContent }: Draft): boolean {
  const key = keyOf(projectId, selectedFile?.path ?? '');
  return newest.has(key) && newest.get(key)?.draftFileContent !== draftFileContent;
}

/** Notes what is about to be saved, and answers how to let go of what was kept before it. */
export function beginSave(projectId: string, draft: Draft) {
  const path = draft.selectedFile?.path ?? '';
  newest.set(keyOf(projectId, path), draft);
  return async (): Promise<void> => {
    if (!isOutdated(projectId, draft)) await forgetDraft(projectId, path);
  };
}

/**
 * Puts an unsaved text where it outlasts its tab, the window and a crash, in the place of what was kept
 * of that document before; answers whether there was one.
 */
export async function keepDraft(projectId: string, draft: Draft): Promise<boolean> {
  const { selectedFile, draftFileContent: text } = draft;
  if (!selectedFile || !canBeSaved(projectId, selectedFile)) return false;
  if (!hasUnsavedDraft(draft)) {
    // What its author has taken back is let go of. Another chapter may wait for this place as well.
    const kept = newest.get(keyOf(projectId, selectedFile.path))?.selectedFile;
    const isOwn = kept && lastSaved(kept) === lastSaved(selectedFile);
    if (isOwn) await forgetDraft(projectId, selectedFile.path);
    return false;
  }
  const { path: name, content: startedFrom } = selectedFile;
  changes += 1;
  newest.set(keyOf(projectId, name), draft);
  await handOver(projectId, { kind: 'document', name, startedFrom, text });
  return true;
}

async function handOver(projectId: string, draft: KeptDraft): Promise<void> {
  const key = keyOf(projectId, draft.name);
  const isNewest = () => newest.get(key)?.draftFileContent === draft.text;
  try {
    await bridge.keepDraft(projectId, draft);
    if (isNewest()) refused.delete(key);
  } catch (error) {
    if (isNewest()) refused.set(key, { projectId, draft });
    throw error;
  }
}

/** Hands over once more what the disk has refused: its document may not be open any longer. */
export async function keepRefused(): Promise<void> {
  const all = [...refused.values()];
  await Promise.all(all.map(({ projectId, draft }) => handOver(projectId, draft).catch(() => {})));
}

/** The document that unsaved words were begun in. Where they say what it said then, an undo has brought them back. */
export const begunIn = (
  file: Omit<OpenFile, 'content'>,
  { startedFrom, text }: OwnWords,
): OpenFile => ({ ...file, content: startedFrom, isBroughtBack: startedFrom === text });

/**
 * All drafts that a project's documents still wait for. Fails when they cannot be read: none would mean
 * that the next one may take their place.
 */
export async function keptDrafts(projectId: string): Promise<readonly Draft[]> {
  if (!projectCapabilities(projectId).editFiles) return [];
  const kept = new Map(
    (await bridge.readDrafts(projectId, 'document')).map((draft) => [draft.name, draft]),
  );
  for (const { projectId: id, draft } of refused.values()) {
    if (id === projectId) kept.set(draft.name, draft);
  }
  return [...kept.values()].map(({ name, startedFrom = '', text }) => {
    const known = newest.get(keyOf(projectId, name));
    // By its document one sees whether it has been saved meanwhile.
    if (known?.draftFileContent === text) return known;
    return { selectedFile: begunIn({ path: name }, { startedFrom, text }), draftFileContent: text };
  });
}

/** The text that was kept for a file, unless the file itself holds it. */
export async function keptDraft(projectId: string, file: OpenFile): Promise<OwnWords | undefined> {
  const changesBefore = changes;
  const drafts = await keptDrafts(projectId);
  // The author may have left this very file meanwhile, with a newer text.
  if (changes !== changesBefore) return keptDraft(projectId, file);
  const kept = drafts.find(({ selectedFile }) => selectedFile?.path === file.path);
  if (!kept?.selectedFile || kept.draftFileContent === file.content) return undefined;
  return { startedFrom: kept.selectedFile.content, text: kept.draftFileContent };
}

/** With a file that the author deletes goes what was kept of it, or that would bring it back. */
export async function forgetFiles(
  projectId: string,
  isGone: (path: string) => boolean,
): Promise<void> {
  for (const path of pathsSavedMeanwhile(projectId).filter(isGone)) forgetSaves(projectId, path);
  const kept = (await keptDrafts(projectId)).map(({ selectedFile }) => selectedFile?.path ?? '');
  await Promise.all(kept.filter(isGone).map((path) => forgetDraft(projectId, path)));
}

export const draftOf = (file: OpenFile, all: readonly Draft[]): Draft | undefined =>
  all.find(({ selectedFile }) => selectedFile && isSameDocument(selectedFile, file));

/** What was kept of a document at its old place; another may have come there with words of its own. */
export async function forgetMoved(projectId: string, file: OpenFile): Promise<void> {
  const { path, content } = file;
  if (!overwrittenWords(projectId, { path, content })) forgetSaves(projectId, path);
  if (draftOf(file, await keptDrafts(projectId))) await forgetDraft(projectId, file.path);
}

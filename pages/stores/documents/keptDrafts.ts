import { isRecord } from '../../../shared/jsonValues';
import { entryKeys, readEntry, readJsonEntry, removeEntry, tryWriteEntry } from '../pageStorage';
import { type Draft, hasUnsavedDraft, type OpenFile } from '../rightPanelTabs';
import { forgetSaves, type OwnWords, pathsSavedMeanwhile } from './agentAtWork';
import { canBeSaved } from './saveDraft';
import { dismissUnsaved } from './unsavedNotice';

const KEPT = 'inkloom.draft:';
const prefixOf = (projectId: string) => `${KEPT}${projectId}:`;
const keyOf = (projectId: string, path: string) => prefixOf(projectId) + path;

export const forgetDraft = (projectId: string, path: string): void =>
  removeEntry(keyOf(projectId, path));

/**
 * Puts an unsaved text where it outlasts its tab and the window, in the place of what was kept of that
 * document before; answers whether it stands there.
 */
export function keepDraft(projectId: string, draft: Draft): boolean {
  const { selectedFile, draftFileContent: text } = draft;
  if (!selectedFile || !canBeSaved(projectId, selectedFile)) return false;
  if (!hasUnsavedDraft(draft)) {
    forgetDraft(projectId, selectedFile.path);
    return false;
  }
  const kept: OwnWords = { startedFrom: selectedFile.content, text };
  return tryWriteEntry(keyOf(projectId, selectedFile.path), JSON.stringify(kept));
}

/** What is kept of a document already keeps up with what the author types into it. */
export function renewKeptDraft(projectId: string, draft: Draft): void {
  const { selectedFile } = draft;
  if (selectedFile && readEntry(keyOf(projectId, selectedFile.path)) !== null) {
    keepDraft(projectId, draft);
  }
}

function readDraft(projectId: string, path: string): OwnWords | undefined {
  const kept = readJsonEntry(keyOf(projectId, path));
  if (!isRecord(kept)) return undefined;
  const { startedFrom, text } = kept;
  return typeof startedFrom === 'string' && typeof text === 'string'
    ? { startedFrom, text }
    : undefined;
}

/** The text that was kept for a file, unless the file itself holds it. */
export function keptDraft(projectId: string, file: OpenFile): OwnWords | undefined {
  const kept = readDraft(projectId, file.path);
  return kept?.text === file.content ? undefined : kept;
}

/** All drafts that a project's documents still wait for. */
export function keptDrafts(projectId: string): readonly Draft[] {
  const prefix = prefixOf(projectId);
  return entryKeys()
    .filter((key) => key.startsWith(prefix))
    .flatMap((key) => {
      const path = key.slice(prefix.length);
      const kept = readDraft(projectId, path);
      if (!kept) return [];
      return [{ selectedFile: { path, content: kept.startedFrom }, draftFileContent: kept.text }];
    });
}

/** With a file that the author deletes goes what was kept of it, or that would bring it back. */
export function forgetFiles(projectId: string, isGone: (path: string) => boolean): void {
  const kept = keptDrafts(projectId).map(({ selectedFile }) => selectedFile?.path ?? '');
  for (const path of [...kept, ...pathsSavedMeanwhile(projectId)].filter(isGone)) {
    forgetDraft(projectId, path);
    forgetSaves(projectId, path);
  }
}

/** Once a file is saved, only a still newer text of it need be kept. */
export function forgetSaved(projectId: string, saved: OpenFile): void {
  dismissUnsaved(saved.path);
  if (!keptDraft(projectId, saved)) forgetDraft(projectId, saved.path);
}

import { isRecord } from '../../shared/jsonValues';
import { readJsonEntry, removeEntry, tryWriteEntry } from '../stores/pageStorage';
import { type Draft, hasUnsavedDraft, type OpenFile } from '../stores/rightPanelTabs';
import { canBeSaved } from './saveDraft';

/** What the author typed into a document, and the text that it began with. */
export interface KeptDraft {
  readonly startedFrom: string;
  readonly text: string;
}

const keyOf = (projectId: string, path: string) => `inkloom.draft:${projectId}:${path}`;

/** Puts an unsaved text where it outlasts its tab and the window; answers whether it stands there. */
export function keepDraft(projectId: string, draft: Draft): boolean {
  const { selectedFile, draftFileContent: text } = draft;
  if (!selectedFile || !canBeSaved(projectId, selectedFile) || !hasUnsavedDraft(draft))
    return false;
  const kept: KeptDraft = { startedFrom: selectedFile.content, text };
  return tryWriteEntry(keyOf(projectId, selectedFile.path), JSON.stringify(kept));
}

export const forgetDraft = (projectId: string, path: string): void =>
  removeEntry(keyOf(projectId, path));

/** The text that was kept for a file, unless the file itself holds it. */
export function keptDraft(projectId: string, file: OpenFile): KeptDraft | undefined {
  const kept = readJsonEntry(keyOf(projectId, file.path));
  if (!isRecord(kept)) return undefined;
  const { startedFrom, text } = kept;
  if (typeof startedFrom !== 'string' || typeof text !== 'string') return undefined;
  return text === file.content ? undefined : { startedFrom, text };
}

/** Once a file is saved, only a still newer text of it need be kept. */
export function forgetSaved(projectId: string, saved: OpenFile): void {
  if (!keptDraft(projectId, saved)) forgetDraft(projectId, saved.path);
}

import { inTurn, isInTurn } from '../../../shared/inTurn';
import { joinTexts } from '../../../shared/joinTexts';
import { baseName } from '../../../shared/paths';
import { isMostlyIn } from '../../../shared/textLikeness';
import { bridge } from '../../bridge/bridge';
import type { Draft, OpenFile } from '../rightPanelTabs';
import { toast } from '../toastStore';
import { hasAgent } from './agentAtWork';
import { beginSave, isOutdated, keepDraft } from './keptDrafts';
import { foundAt, lastSaved, type SaveOutcome, saveDraft } from './saveDraft';
import { tellUnsaved } from './unsavedNotice';
import { findMoved, lastPlaces } from './whereabouts';

const keyOf = (projectId: string, file: OpenFile | null) => `left ${projectId}:${file?.path}`;

/** Whether the words in a document that is no longer open are on their way to its file, wherever that lies. */
export const isBeingLeft = (projectId: string, file: OpenFile): boolean =>
  isInTurn(keyOf(projectId, file));

/**
 * Saves what was typed into a document that is no longer open, also where it has been moved meanwhile. A
 * file that is gone is written anew: nobody would ever open it again and find the words.
 */
export function saveLeftDraft(projectId: string, draft: Draft): Promise<SaveOutcome> {
  const { selectedFile } = draft;
  // From now on nobody else looks where it goes.
  const places = selectedFile ? lastPlaces(projectId, selectedFile) : [];
  // Whoever saves all that was left may come upon it while it is being saved.
  return inTurn(keyOf(projectId, selectedFile), async () =>
    isOutdated(projectId, draft) ? { kind: 'nothing to save' } : saveLeft(projectId, draft, places),
  );
}

/** Others have written beside words that were left: both become one, as they do in an open document. */
async function saveBeside(projectId: string, { selectedFile, draftFileContent }: Draft) {
  const before = selectedFile && lastSaved(selectedFile);
  if (!before || before.isBroughtBack) return undefined;
  const file = await bridge.readFile(projectId, before.path);
  // Another chapter may have come here, and this one be on its way.
  if (!isMostlyIn(before.content, file.content)) return undefined;
  const text = joinTexts(before.content, draftFileContent, file.content);
  if (text === undefined) return undefined;
  if (text === file.content) return { kind: 'saved', file } as const;
  return saveDraft(projectId, { selectedFile: file, draftFileContent: text });
}

async function saveLeft(
  projectId: string,
  draft: Draft,
  places: ReturnType<typeof lastPlaces>,
): Promise<SaveOutcome> {
  const { selectedFile, draftFileContent } = draft;
  const forgetKept = beginSave(projectId, draft);
  let outcome = await saveDraft(projectId, draft);
  if (outcome.kind === 'changed on disk' && selectedFile) {
    const path = await bridge
      .listFiles(projectId, '', false, true)
      .then((files) => findMoved(projectId, selectedFile, places, files))
      .catch(() => undefined);
    // At its end it is known whether an agent has put the document somewhere else.
    if (!path && hasAgent(projectId)) return { kind: 'nothing to save' };
    const file = path ? foundAt(path, selectedFile) : { ...selectedFile, content: '' };
    outcome = await saveDraft(projectId, { selectedFile: file, draftFileContent });
    if (outcome.kind === 'saved' && !path) {
      toast.warning(`「${baseName(file.path)}」已被移走或删除，你刚写的内容已存回原处。`, 0);
    }
  }
  if (outcome.kind === 'changed on disk') outcome = (await saveBeside(projectId, draft)) ?? outcome;
  if (outcome.kind === 'saved') await forgetKept();
  return outcome;
}

/**
 * The author turns away from a document: what is not saved yet is saved now. Where that may not or
 * cannot be, it is kept, and comes back when the document is opened again.
 */
export async function leaveDocument(
  projectId: string,
  draft: Draft,
  onSaved: () => void,
): Promise<void> {
  const keeping = keepDraft(projectId, draft).catch(() => false);
  try {
    // At once, in its turn: what is typed next into another tab of this document is saved after it.
    const outcome = await saveLeftDraft(projectId, draft);
    if (outcome.kind === 'saved') onSaved();
  } catch (error) {
    const consolation = (await keeping)
      ? '，你的修改会在下次打开它时恢复'
      : '，你的修改暂时只留在这个窗口里';
    tellUnsaved(draft.selectedFile?.path ?? '', error, consolation);
  }
}

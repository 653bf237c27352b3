import { conversationKey } from '../../../shared/conversationKey';
import { recallComposers } from '../../stores/documents/keptComposers';
import { giveBack, letGo, takeMessage } from '../../stores/messages/sentDraft';
import { readEntry, removeEntry } from '../../stores/pageStorage';
import { composerIn, useWorkspaceStore } from '../../stores/workspaceStore';

/**
 * The first words about a new work wait like those of any message, and outlast a crash like them. The host
 * keeps them as for a work in the cloud, of which it has no records either.
 */
const NEW_WORK = 'cloud:new:work';
const KEY = conversationKey(NEW_WORK);

const OLDER_ENTRY = 'inkloom:new-project-idea';

export const useIdea = (): string =>
  useWorkspaceStore((workspace) => composerIn(workspace, KEY).instruction);

export const writeIdea = (instruction: string): void =>
  useWorkspaceStore.getState().changeComposer(KEY, { instruction });

/** What a work is being made for. */
let taken = '';

/** Empties the field at once, so that what is typed next begins anew. */
export function takeIdea(): string {
  const { id, instruction } = takeMessage(KEY);
  taken = id;
  return instruction;
}

/** No work came of it: the words stand before what was typed since. */
export const giveBackIdea = (): void => giveBack(taken);

/** The work is there, and has the words from now on. Answers what was typed since. */
export function leaveIdea(): string {
  const typedSince = composerIn(useWorkspaceStore.getState(), KEY).instruction;
  letGo(taken);
  writeIdea('');
  return typedSince;
}

/** Whoever opens the page is to find the words there, and may send them at once. */
export const ideaRecalled = recallComposers([NEW_WORK]).then(() => {
  const older = readEntry(OLDER_ENTRY);
  if (older) writeIdea(older);
  removeEntry(OLDER_ENTRY);
});

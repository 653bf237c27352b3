import { conversationKey } from '../../../shared/conversationKey';
import { withoutLibraryNotes } from '../../../shared/libraryMentions';
import type { QueuedMessage } from '../../../shared/records/messageQueue';
import type { RunReference } from '../../../shared/records/run';
import { withReferences } from '../externalReferences';
import {
  type ComposerState,
  composerIn,
  NOTHING_UNSENT,
  type OnItsWay,
  unsentIn,
  useWorkspaceStore,
} from '../workspaceStore';

const composerOf = (key: string) => composerIn(useWorkspaceStore.getState(), key);
const change = (key: string, changed: Partial<ComposerState>) =>
  useWorkspaceStore.getState().changeComposer(key, changed);

/** Where the message was written: a first one goes along into the conversation that it begins. */
function placeOf(id: string): string | undefined {
  const { conversationComposerStateByKey: composers } = useWorkspaceStore.getState();
  return Object.keys(composers).find((key) =>
    composers[key]?.onItsWay?.some((message) => message.id === id),
  );
}

function changeMessage(id: string, changed: (message: OnItsWay) => readonly OnItsWay[]): void {
  const key = placeOf(id);
  if (key === undefined) return;
  const { onItsWay = [] } = composerOf(key);
  change(key, {
    onItsWay: onItsWay.flatMap((message) => (message.id === id ? changed(message) : message)),
  });
}

/**
 * Empties the composer at once, so that what is typed next begins anew. Until the message has arrived it
 * is kept like any draft: no crash can take it. What a button says never stood there.
 */
export function takeMessage(key: string, givenText?: string): OnItsWay {
  const { instruction, externalReferences, onItsWay = [] } = composerOf(key);
  const isDraft = givenText === undefined;
  const words = isDraft
    ? { instruction, externalReferences }
    : { ...NOTHING_UNSENT, instruction: givenText };
  const message = { id: crypto.randomUUID(), isDraft, ...words };
  change(key, { ...(isDraft && NOTHING_UNSENT), onItsWay: [...onItsWay, message] });
  return message;
}

/** Takes along what was still on its way to the composer, such as a picture. Answers all that goes with it. */
export function takeRest(id: string): readonly RunReference[] {
  const key = placeOf(id);
  if (key === undefined) return [];
  const { externalReferences: rest, onItsWay = [] } = composerOf(key);
  const taken = onItsWay.find((message) => message.id === id)?.externalReferences ?? [];
  const externalReferences = withReferences(taken, rest);
  changeMessage(id, (message) => [{ ...message, externalReferences }]);
  change(key, { externalReferences: [] });
  return externalReferences;
}

/** The thread shows it before the service has taken it. */
export const noteShown = (id: string): void =>
  changeMessage(id, (message) => [{ ...message, isShown: true }]);

/** The queue has it: of the draft only what was written since is left. */
export const noteArrival = (id: string): void =>
  changeMessage(id, (message) => [{ ...message, isDraft: false }]);

/** It shows elsewhere. */
export const letGo = (id: string): void => changeMessage(id, () => []);

/**
 * It was not sent after all, and stands before what was written since. So does what was sent after it: to
 * whoever reads that alone, it may mean something else.
 */
export function giveBack(id: string): void {
  const key = placeOf(id);
  if (key !== undefined) change(key, { ...unsentIn(composerOf(key)), onItsWay: [] });
}

/** A host that was killed with a message just in its queue had the draft of it still. */
export function forgetDraftOf({ input }: Pick<QueuedMessage, 'input'>): void {
  const { projectId, conversationId, instruction } = input;
  const sent = withoutLibraryNotes(instruction);
  // It may have been the first one there, written before the conversation had begun.
  for (const key of [conversationKey(projectId, conversationId), conversationKey(projectId)]) {
    if (composerOf(key).instruction.trim() === sent) change(key, NOTHING_UNSENT);
  }
}

import { conversationKey } from '../../../shared/conversationKey';
import { withoutLibraryNotes } from '../../../shared/libraryMentions';
import type { AgentRunInput, RunReference } from '../../../shared/records/run';
import {
  type ComposerState,
  composerIn,
  NOTHING_UNSENT,
  unsentIn,
  useWorkspaceStore,
} from '../workspaceStore';

const composerOf = (key: string) => composerIn(useWorkspaceStore.getState(), key);
const change = (key: string, changed: Partial<ComposerState>) =>
  useWorkspaceStore.getState().changeComposer(key, changed);

/**
 * Empties the composer at once, so that what is typed next begins anew. Until the message has arrived,
 * its text is kept like that of any draft: no crash can take it. What a button says never stood there.
 */
export function takeText(key: string, givenText?: string): string {
  const instruction = givenText ?? composerOf(key).instruction;
  const onItsWay = { ...NOTHING_UNSENT, instruction, isDraft: givenText === undefined };
  change(key, { ...(onItsWay.isDraft && { instruction: '' }), onItsWay });
  return instruction.trim();
}

/** What lies beside the text comes later: a picture may still have been on its way to the composer. */
export function takeReferences(key: string): readonly RunReference[] {
  const { externalReferences, onItsWay } = composerOf(key);
  change(key, {
    externalReferences: [],
    onItsWay: onItsWay && { ...onItsWay, externalReferences },
  });
  return externalReferences;
}

/** The thread shows it before the service has taken it. */
export function noteShown(key: string): void {
  const { onItsWay } = composerOf(key);
  change(key, { onItsWay: onItsWay && { ...onItsWay, isShown: true } });
}

/** The queue has it: of the draft only what was written since is left. */
export function noteArrival(key: string): void {
  const { onItsWay } = composerOf(key);
  change(key, { onItsWay: onItsWay && { ...onItsWay, isDraft: false } });
}

/** It shows elsewhere. */
export const letGo = (key: string): void => change(key, { onItsWay: undefined });

/** It was not sent after all, and stands before what was written since. */
export const giveBack = (key: string): void =>
  change(key, { ...unsentIn(composerOf(key)), onItsWay: undefined });

/** A host that was killed with a message just in its queue had the draft of it still. */
export function forgetDraftOf({ projectId, conversationId, instruction }: AgentRunInput): void {
  const sent = withoutLibraryNotes(instruction);
  // It may have been the first one there, written before the conversation had begun.
  for (const key of [conversationKey(projectId, conversationId), conversationKey(projectId)]) {
    if (composerOf(key).instruction.trim() === sent) change(key, NOTHING_UNSENT);
  }
}

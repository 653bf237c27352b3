import type { RunReference } from '../../../shared/records/run';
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
 * its text is kept like that of any draft: no crash can take it.
 */
export function takeText(key: string): string {
  const { instruction } = composerOf(key);
  change(key, { instruction: '', onItsWay: { ...NOTHING_UNSENT, instruction } });
  return instruction.trim();
}

/** What lies beside the text comes later: a picture may still have been on its way to the composer. */
export function takeReferences(key: string): readonly RunReference[] {
  const { externalReferences, onItsWay = NOTHING_UNSENT } = composerOf(key);
  change(key, { externalReferences: [], onItsWay: { ...onItsWay, externalReferences } });
  return externalReferences;
}

/** The queue has it: of the draft only what was written since is left. */
export const noteArrival = (key: string): void => change(key, { onItsWay: undefined });

/** It was not sent after all, and stands before what was written since. */
export const giveBack = (key: string): void =>
  change(key, { ...unsentIn(composerOf(key)), onItsWay: undefined });

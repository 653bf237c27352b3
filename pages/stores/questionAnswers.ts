import { create } from 'zustand';
import { useWorkspaceStore } from './workspaceStore';

/** How far the author has come with one question. */
export interface AnswerDraft {
  readonly mode: 'option' | 'freeform' | 'skipped';
  readonly selectedIds: readonly string[];
  readonly text: string;
}

/** How far they have come with all the questions of a request. */
export interface Answering {
  /** The questions, word for word: after a restart the agent may ask them anew. */
  readonly asked: string;
  /** The question that they are at. */
  readonly index: number;
  readonly drafts: Readonly<Record<string, AnswerDraft>>;
  /** The answers as a message would tell them. */
  readonly words: string;
}

/**
 * Answers that were not sent yet, by the key of their conversation. Whoever looks into another one, or
 * loads the pages anew, finds them again.
 */
export const useAnswerStore = create<Readonly<Record<string, Answering | undefined>>>()(() => ({}));

/** Takes the answers out: they are on their way, or their conversation is gone. */
export function takeAnswering(key: string): Answering | undefined {
  const answering = useAnswerStore.getState()[key];
  if (answering) useAnswerStore.setState({ [key]: undefined });
  return answering;
}

/** Nobody waits for these answers any more: what they say stands in the composer from now on. */
export function recallAnswering(key: string, answering = takeAnswering(key)): void {
  if (!answering?.words) return;
  const { recallInstructions } = useWorkspaceStore.getState();
  recallInstructions([{ kind: 'composer', name: key, text: answering.words }]);
}

export function keepAnswering(key: string, answering: Answering): void {
  const { [key]: before } = useAnswerStore.getState();
  if (before && before.asked !== answering.asked) recallAnswering(key);
  useAnswerStore.setState({ [key]: answering });
}

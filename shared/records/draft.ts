import type { RunReference } from './run';

/**
 * What words wait for: their document, their message, the question that they answer, the message that they
 * change, or the end of a run that may write over them.
 */
export type DraftKind = 'document' | 'composer' | 'answers' | 'edits' | 'saved';

/** Words of the author's that stand nowhere else yet, or may soon stand nowhere else. */
export interface KeptDraft {
  readonly kind: DraftKind;
  /** The path of the document, or the key of the conversation. */
  readonly name: string;
  readonly text: string;
  /** What lies beside the words of a message. */
  readonly references?: readonly RunReference[];
  /** The text that the document had when the author began. */
  readonly startedFrom?: string;
}

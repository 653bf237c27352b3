import { findMentions } from '../../../shared/mentions';
import { simplified } from '../../../shared/simplified';

/** The word before the caret that begins with "@" or "/", for which the popups have offers. */
export interface MentionTrigger {
  readonly kind: 'file' | 'slash';
  readonly start: number;
  readonly end: number;
  readonly query: string;
  /** No blank stands before it, so that the "@" may be meant as a mere sign. */
  readonly isWithinText: boolean;
}

/** Chinese has no blanks that could stand before an "@"; behind a Latin letter it is an address. */
const TRIGGER = /(?<![\w.+-])@[^\s@]*$|(?<!\S)\/\S*$/;

export function detectMentionTrigger(text: string, caret: number): MentionTrigger | undefined {
  const match = TRIGGER.exec(text.slice(0, caret));
  if (!match) return undefined;
  const { 0: word, index: start } = match;
  return {
    kind: word.startsWith('@') ? 'file' : 'slash',
    start,
    end: caret,
    query: word.slice(1),
    isWithinText: /\S/.test(text[start - 1] ?? ''),
  };
}

/**
 * Whether the author has gone on writing behind a name, which in Chinese needs no blank: nobody looks
 * for a file any more in "@大纲.md，改短一点".
 */
export function isWrittenOn(query: string, files: readonly { readonly path: string }[]): boolean {
  if (/[，。；：！？、]/.test(query)) return true;
  const paths = files.map(({ path }) => path);
  const [mention] = findMentions(`@${query}`, paths);
  return mention?.kind === 'library' || (mention !== undefined && mention.end <= query.length);
}

/** What a choice of the popup puts behind the text before its word. */
export function insertionBehind(before: string, choice: string): string {
  // A book comes with the word "参考", which may stand there already.
  const text = /参考\s*$/.test(simplified(before)) ? choice.replace(/^参考\s*/, '') : choice;
  // Chinese has no blanks between words, but a token needs one before it.
  return text.startsWith('@') && /\S$/.test(before) ? ` ${text}` : text;
}

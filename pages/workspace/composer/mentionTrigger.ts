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

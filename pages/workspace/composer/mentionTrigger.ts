/** The word before the caret that begins with "@" or "/", for which the popups have offers. */
export interface MentionTrigger {
  readonly kind: 'file' | 'slash';
  readonly start: number;
  readonly end: number;
  readonly query: string;
}

/** Chinese is written without blanks, so a file may also be named right behind a character. */
const BEHIND_CHINESE = /[\u3000-\u303f\u3400-\u9fff\uff00-\uffef](@[^\s@]*)$/;

export function detectMentionTrigger(text: string, caret: number): MentionTrigger | undefined {
  const before = text.slice(0, caret);
  const [, word] = BEHIND_CHINESE.exec(before) ?? /(?:^|\s)([@/]\S*)$/.exec(before) ?? [];
  if (word === undefined) return undefined;
  return {
    kind: word.startsWith('@') ? 'file' : 'slash',
    start: caret - word.length,
    end: caret,
    query: word.slice(1),
  };
}

/** The word before the caret that begins with "@" or "/", for which the popups have offers. */
export interface MentionTrigger {
  readonly kind: 'file' | 'slash';
  readonly start: number;
  readonly end: number;
  readonly query: string;
}

export function detectMentionTrigger(text: string, caret: number): MentionTrigger | undefined {
  const [, word] = /(?:^|\s)([@/]\S*)$/.exec(text.slice(0, caret)) ?? [];
  if (word === undefined) return undefined;
  return {
    kind: word.startsWith('@') ? 'file' : 'slash',
    start: caret - word.length,
    end: caret,
    query: word.slice(1),
  };
}

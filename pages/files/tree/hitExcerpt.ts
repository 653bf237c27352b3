/** So much of the line stands before the words, however narrow the tree is. */
const LEAD = 8;

export interface HitExcerpt {
  readonly before: string;
  /** As the text has them; empty where they stand too far down the line to be shown. */
  readonly words: string;
  readonly after: string;
}

/** A line that was found, cut so that the words are in sight. */
export function hitExcerpt(line: string, words: string): HitExcerpt {
  const at = line.toLowerCase().indexOf(words.toLowerCase());
  if (at < 0) return { before: line, words: '', after: '' };
  const lead = Array.from(line.slice(0, at));
  return {
    before:
      lead.length > LEAD + 2 ? `…${lead.slice(-LEAD).join('').trimStart()}` : line.slice(0, at),
    words: line.slice(at, at + words.length),
    after: line.slice(at + words.length),
  };
}

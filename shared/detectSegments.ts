export const DETECT_SEGMENT_MAX_CHARS = 1000;
/** The fewest characters that say anything about how a text was written. */
export const DETECT_MIN_CHARS = 350;
export const DETECT_MAX_CHARS = 20_000;
export const DETECT_POINTS_PER_SEGMENT = 20;

/** A stretch of the text that is rated on its own, and where it stands. */
export interface DetectPassage {
  readonly text: string;
  readonly start: number;
  readonly end: number;
}

const SENTENCE_ENDS = /[。！？；!?;]/g;

/** Cuts a line behind the last sentence that still fits, or wherever it has to be. */
export function splitLongLine(line: string): string[] {
  const pieces: string[] = [];
  let rest = line;
  while (rest.length > DETECT_SEGMENT_MAX_CHARS) {
    const ends = [...rest.slice(0, DETECT_SEGMENT_MAX_CHARS).matchAll(SENTENCE_ENDS)];
    const cut = (ends.at(-1)?.index ?? 0) + 1;
    const length = cut > 1 ? cut : DETECT_SEGMENT_MAX_CHARS;
    pieces.push(rest.slice(0, length));
    rest = rest.slice(length);
  }
  return rest ? [...pieces, rest] : pieces;
}

const joined = (first: DetectPassage, second: DetectPassage): DetectPassage => ({
  text: `${first.text}\n${second.text}`,
  start: first.start,
  end: second.end,
});

const fitTogether = (first: DetectPassage, second: DetectPassage) =>
  first.text.length + 1 + second.text.length <= DETECT_SEGMENT_MAX_CHARS;

/** The text in stretches of whole lines, each as long as can be. */
export function detectPassages(text: string): DetectPassage[] {
  const passages: DetectPassage[] = [];
  /** Whether the last passage may still take the next line. */
  let isOpen = false;
  for (const { 0: raw, index } of text.matchAll(/[^\n]+/g)) {
    const line = raw.trim();
    if (!line) continue;
    let start = index + raw.length - raw.trimStart().length;
    const isLong = line.length > DETECT_SEGMENT_MAX_CHARS;
    for (const piece of isLong ? splitLongLine(line) : [line]) {
      const passage = { text: piece, start, end: start + piece.length };
      const last = passages.at(-1);
      if (!isLong && isOpen && last && fitTogether(last, passage)) {
        passages.splice(-1, 1, joined(last, passage));
      } else passages.push(passage);
      start = passage.end;
    }
    isOpen = !isLong;
  }
  const [first, last] = passages.slice(-2);
  if (first && last && last.text.length < DETECT_MIN_CHARS && fitTogether(first, last)) {
    passages.splice(-2, 2, joined(first, last));
  }
  return passages;
}

/** What would be rated on its own, one text for each. */
export const segmentDetectText = (text: string): string[] =>
  detectPassages(text).map((passage) => passage.text);

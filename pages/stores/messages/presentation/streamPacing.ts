/** The rhythm in which streamed text appears: one piece each tick, cut where a reader pauses. */
export const typewriterTickMs = 48;

const SMALLEST_STEP = 6;
const LARGEST_STEP = 42;
/** Up to this many waiting characters the step stays small. */
const CALM_LENGTH = 240;
const CATCH_UP_DIVISOR = 18;
/** How far a piece may reach past its step to end at a natural break. */
const REACH = 12;
const LONGEST_PIECE = 54;

/** All lengths here count code points, so that no character is ever torn apart. */
function typewriterStepSize(waiting: number): number {
  if (waiting <= 0) return 0;
  if (waiting <= CALM_LENGTH) return Math.min(waiting, SMALLEST_STEP);
  const wanted = Math.ceil(waiting / CATCH_UP_DIVISOR);
  return Math.min(waiting, Math.max(SMALLEST_STEP, Math.min(LARGEST_STEP, wanted)));
}

export interface TextPiece {
  readonly chunk: string;
  readonly rest: string;
}

export function takeCodePoints(text: string, count: number): TextPiece {
  let end = 0;
  for (let taken = 0; taken < count && end < text.length; taken += 1) {
    end += (text.codePointAt(end) ?? 0) > 0xffff ? 2 : 1;
  }
  return { chunk: text.slice(0, end), rest: text.slice(end) };
}

type IsBreak = (character: string, before: string | undefined) => boolean;

/** The first cut behind a break at or after the step, else the last one before it, else 0. */
function findBreakIndex(
  characters: readonly string[],
  step: number,
  windowEnd: number,
  isBreak: IsBreak,
  minimum = 3,
): number {
  let cutBefore = 0;
  for (let cut = minimum; cut <= windowEnd; cut += 1) {
    const character = characters[cut - 1];
    if (character === undefined || !isBreak(character, characters[cut - 2])) continue;
    if (cut >= step) return cut;
    cutBefore = cut;
  }
  return cutBefore;
}
const isSentenceMark: IsBreak = (character) => '。！？!?；;'.includes(character);
const isLineBreak: IsBreak = (character) => character === '\n';
const isWhiteSpace: IsBreak = (character) => /\s/.test(character);

export function nextTypewriterChunk(text: string): TextPiece {
  const length = codePointLength(text);
  const step = typewriterStepSize(length);
  if (step >= length) return { chunk: text, rest: '' };
  const windowEnd = Math.min(length, LONGEST_PIECE, step + REACH);
  const characters = [...takeCodePoints(text, windowEnd).chunk];
  const find = (isBreak: IsBreak, minimum?: number) =>
    findBreakIndex(characters, step, windowEnd, isBreak, minimum);
  const cut =
    find((character, before) => character === '\n' && before === '\n') ||
    find(isSentenceMark, Math.max(3, Math.floor(step * 0.55))) ||
    find(isLineBreak) ||
    find(isWhiteSpace, Math.max(3, Math.floor(step * 0.7))) ||
    step;
  return takeCodePoints(text, cut);
}

/** From here on the step is at its largest, so the exact length of a long text need not be counted. */
function codePointLength(text: string): number {
  const limit = LARGEST_STEP * CATCH_UP_DIVISOR;
  return text.length > 2 * limit ? limit : [...text].length;
}

/** One line of a comparison; lines count from 1. */
export interface DiffLine {
  readonly kind: 'equal' | 'delete' | 'insert';
  readonly content: string;
  readonly oldLine?: number;
  readonly newLine?: number;
}

/** Above this size of the table only lines that stand once in either text are matched at first. */
const diffCellLimit = 2_000_000;

/** Editors of Windows end lines with one character more, and put one before the text: these change no word. */
export const linesOf = (text = ''): string[] =>
  text === '' ? [] : text.replace(/^\uFEFF/, '').split(/\r?\n/);

const unchanged = (lines: readonly string[], oldOffset: number, newOffset: number): DiffLine[] =>
  lines.map((content, i) => ({
    kind: 'equal',
    content,
    oldLine: oldOffset + i + 1,
    newLine: newOffset + i + 1,
  }));

const deletions = (lines: readonly string[], offset: number): DiffLine[] =>
  lines.map((content, i) => ({ kind: 'delete', content, oldLine: offset + i + 1 }));

const insertions = (lines: readonly string[], offset: number): DiffLine[] =>
  lines.map((content, i) => ({ kind: 'insert', content, newLine: offset + i + 1 }));

/** A line that stands once in either text. */
interface Anchor {
  readonly oldAt: number;
  readonly newAt: number;
  readonly before?: Anchor | undefined;
}

/** Where each line stands; -1 for one that comes again. */
function singlePlaces(lines: readonly string[]): ReadonlyMap<string, number> {
  const places = new Map<string, number>();
  for (const [at, line] of lines.entries()) places.set(line, places.has(line) ? -1 : at);
  return places;
}

/** The most anchors that stand in the same order in both texts. */
function findAnchors(oldLines: readonly string[], newLines: readonly string[]): readonly Anchor[] {
  const newPlaces = singlePlaces(newLines);
  /** By its length, the end of the row that leaves most room behind it. */
  const ends: Anchor[] = [];
  for (const [line, oldAt] of singlePlaces(oldLines)) {
    const newAt = newPlaces.get(line) ?? -1;
    if (oldAt < 0 || newAt < 0) continue;
    let low = 0;
    let high = ends.length;
    while (low < high) {
      const middle = (low + high) >> 1;
      if ((ends[middle]?.newAt ?? 0) < newAt) low = middle + 1;
      else high = middle;
    }
    ends[low] = { oldAt, newAt, before: ends[low - 1] };
  }
  const anchors: Anchor[] = [];
  for (let anchor = ends.at(-1); anchor; anchor = anchor.before) anchors.push(anchor);
  return anchors.reverse();
}

/** Compares two long texts piece by piece, from one anchor to the next. */
function diffByAnchors(
  oldLines: readonly string[],
  newLines: readonly string[],
  oldOffset: number,
  newOffset: number,
): DiffLine[] {
  const anchors = findAnchors(oldLines, newLines);
  if (anchors.length === 0) {
    return [...deletions(oldLines, oldOffset), ...insertions(newLines, newOffset)];
  }
  let oldAt = 0;
  let newAt = 0;
  const upTo = (oldEnd: number, newEnd: number) =>
    diffLines(
      oldLines.slice(oldAt, oldEnd),
      newLines.slice(newAt, newEnd),
      oldOffset + oldAt,
      newOffset + newAt,
    );
  const rows = anchors.flatMap((anchor): DiffLine[] => {
    const between = upTo(anchor.oldAt, anchor.newAt);
    const content = oldLines[anchor.oldAt] as string;
    oldAt = anchor.oldAt + 1;
    newAt = anchor.newAt + 1;
    const place = { oldLine: oldOffset + oldAt, newLine: newOffset + newAt };
    return [...between, { kind: 'equal', content, ...place }];
  });
  return [...rows, ...upTo(oldLines.length, newLines.length)];
}

/** How much two texts have in common before and behind the place where they differ. */
export function changeBetween(
  old: string | readonly string[],
  text: string | readonly string[],
  isSame = (one?: string, other?: string) => one === other,
) {
  const shorter = Math.min(old.length, text.length);
  let head = 0;
  while (head < shorter && isSame(old[head], text[head])) head += 1;
  let tail = 0;
  while (tail < shorter - head && isSame(old.at(-1 - tail), text.at(-1 - tail))) tail += 1;
  return { head, tail };
}

/**
 * The lines that both texts share, as the longest common sequence, and what stands between. Head and tail that
 * agree are matched first, which keeps it quick.
 */
export function diffLines(
  oldLines: readonly string[],
  newLines: readonly string[],
  oldOffset = 0,
  newOffset = 0,
): DiffLine[] {
  const { head, tail } = changeBetween(oldLines, newLines);
  const oldTail = oldLines.length - tail;
  const newTail = newLines.length - tail;
  return [
    ...unchanged(oldLines.slice(0, head), oldOffset, newOffset),
    ...diffMiddle(
      oldLines.slice(head, oldTail),
      newLines.slice(head, newTail),
      oldOffset + head,
      newOffset + head,
    ),
    ...unchanged(oldLines.slice(oldTail), oldOffset + oldTail, newOffset + newTail),
  ];
}

function diffMiddle(
  oldLines: readonly string[],
  newLines: readonly string[],
  oldOffset: number,
  newOffset: number,
): DiffLine[] {
  if (oldLines.length === 0 || newLines.length === 0) {
    return [...deletions(oldLines, oldOffset), ...insertions(newLines, newOffset)];
  }
  if ((oldLines.length + 1) * (newLines.length + 1) > diffCellLimit) {
    return diffByAnchors(oldLines, newLines, oldOffset, newOffset);
  }
  const steps = align(oldLines.length, newLines.length, (i, j) =>
    oldLines[i] === newLines[j] ? 1 : 0,
  );
  return steps.map(([i, j]) => ({
    kind: i === undefined ? 'insert' : j === undefined ? 'delete' : 'equal',
    content: (i === undefined ? newLines[j ?? 0] : oldLines[i]) as string,
    ...(i !== undefined && { oldLine: oldOffset + i + 1 }),
    ...(j !== undefined && { newLine: newOffset + j + 1 }),
  }));
}

/**
 * Two lists in their order, step by step: one of each list that belong together, or one that stands alone. Of all
 * ways it is the one whose pairs are worth most; where several are, those of the first list go first.
 */
export function align(
  count: number,
  otherCount: number,
  worthOf: (index: number, other: number) => number,
): (readonly [number | undefined, number | undefined])[] {
  const width = otherCount + 1;
  const worth = new Uint32Array((count + 1) * width);
  const at = (i: number, j: number) => worth[i * width + j] ?? 0;
  for (let i = count - 1; i >= 0; i -= 1) {
    for (let j = otherCount - 1; j >= 0; j -= 1) {
      const own = worthOf(i, j);
      const paired = own && own + at(i + 1, j + 1);
      worth[i * width + j] = Math.max(paired, at(i + 1, j), at(i, j + 1));
    }
  }
  const steps: (readonly [number | undefined, number | undefined])[] = [];
  let [i, j] = [0, 0];
  while (i < count || j < otherCount) {
    const own = i < count && j < otherCount && worthOf(i, j);
    if (own && own + at(i + 1, j + 1) === at(i, j)) steps.push([i++, j++]);
    else if (j === otherCount || (i < count && at(i + 1, j) >= at(i, j + 1))) {
      steps.push([i++, undefined]);
    } else steps.push([undefined, j++]);
  }
  return steps;
}

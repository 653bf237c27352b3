/** One line of a comparison; lines count from 1. */
export interface DiffLine {
  readonly kind: 'equal' | 'delete' | 'insert';
  readonly content: string;
  readonly oldLine?: number;
  readonly newLine?: number;
}

/** Above this size of the table only lines that stand once in either text are matched at first. */
const diffCellLimit = 2_000_000;

/** An editor of Windows ends lines with one character more, which changes no word. */
export const linesOf = (text = ''): string[] => (text === '' ? [] : text.split(/\r?\n/));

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
  const shorter = Math.min(oldLines.length, newLines.length);
  let head = 0;
  while (head < shorter && oldLines[head] === newLines[head]) head += 1;
  let tail = 0;
  while (tail < shorter - head && oldLines.at(-1 - tail) === newLines.at(-1 - tail)) tail += 1;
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
  const width = newLines.length + 1;
  if ((oldLines.length + 1) * width > diffCellLimit) {
    return diffByAnchors(oldLines, newLines, oldOffset, newOffset);
  }
  const lengths = commonLengths(oldLines, newLines, width);
  const cell = (row: number, column: number) => lengths[row * width + column] ?? 0;
  const rows: DiffLine[] = [];
  let i = 0;
  let j = 0;
  while (i < oldLines.length && j < newLines.length) {
    const content = oldLines[i] as string;
    const inserted = newLines[j] as string;
    if (content === inserted) {
      rows.push({ kind: 'equal', content, oldLine: oldOffset + i + 1, newLine: newOffset + j + 1 });
      i += 1;
      j += 1;
    } else if (cell(i + 1, j) >= cell(i, j + 1)) {
      rows.push({ kind: 'delete', content, oldLine: oldOffset + i + 1 });
      i += 1;
    } else {
      rows.push({ kind: 'insert', content: inserted, newLine: newOffset + j + 1 });
      j += 1;
    }
  }
  return [
    ...rows,
    ...deletions(oldLines.slice(i), oldOffset + i),
    ...insertions(newLines.slice(j), newOffset + j),
  ];
}

function commonLengths(
  oldLines: readonly string[],
  newLines: readonly string[],
  width: number,
): Uint32Array {
  const lengths = new Uint32Array((oldLines.length + 1) * width);
  for (let i = oldLines.length - 1; i >= 0; i -= 1) {
    for (let j = newLines.length - 1; j >= 0; j -= 1) {
      const at = i * width + j;
      lengths[at] =
        oldLines[i] === newLines[j]
          ? (lengths[at + width + 1] ?? 0) + 1
          : Math.max(lengths[at + width] ?? 0, lengths[at + 1] ?? 0);
    }
  }
  return lengths;
}

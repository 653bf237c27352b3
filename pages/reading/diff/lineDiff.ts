/** One line of a comparison; lines count from 1. */
export interface DiffLine {
  readonly kind: 'equal' | 'delete' | 'insert';
  readonly content: string;
  readonly oldLine?: number;
  readonly newLine?: number;
}

/** Above this size of the table nothing is matched: the old lines go, the new ones come. */
const diffCellLimit = 2_000_000;

const deletions = (lines: readonly string[], offset: number): DiffLine[] =>
  lines.map((content, i) => ({ kind: 'delete', content, oldLine: offset + i + 1 }));

const insertions = (lines: readonly string[], offset: number): DiffLine[] =>
  lines.map((content, i) => ({ kind: 'insert', content, newLine: offset + i + 1 }));

/** The lines that both texts share, as the longest common sequence, and what stands between. */
export function diffLines(
  oldLines: readonly string[],
  newLines: readonly string[],
  oldOffset = 0,
  newOffset = 0,
): DiffLine[] {
  const width = newLines.length + 1;
  const isTooLarge = (oldLines.length + 1) * width > diffCellLimit;
  if (isTooLarge || oldLines.length === 0 || newLines.length === 0) {
    return [...deletions(oldLines, oldOffset), ...insertions(newLines, newOffset)];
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

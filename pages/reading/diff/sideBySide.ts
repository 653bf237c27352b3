import { groupBy } from '../../../shared/groupBy';
import { align, type DiffLine, diffLines, linesOf } from '../../../shared/lineDiff';
import { splitUnifiedDiff } from './unifiedDiff';

export interface ComparedRow {
  readonly kind: 'equal' | 'replace' | 'delete' | 'insert';
  readonly oldContent?: string;
  readonly oldLine?: number | undefined;
  readonly newContent?: string;
  readonly newLine?: number | undefined;
}

/** Unchanged lines that are left out. */
export interface FoldRow {
  readonly kind: 'fold';
  readonly hiddenLines: number;
}

export type SideBySideRow = ComparedRow | FoldRow;

/** Unchanged lines that stay visible beside a change. */
const diffContextLines = 3;

export interface DiffTexts {
  readonly diff?: string;
  readonly previousContent?: string;
  readonly nextContent?: string;
}

export const isBlank = (text = ''): boolean => text.trim() === '';

/** Above this size, what was written anew stands beside the old text in its order. */
const MOST_PAIRS = 200_000;

/** Neighbouring characters, since Chinese leaves no spaces between words. */
const pairsIn = ({ content }: DiffLine): ReadonlySet<string> => {
  const text = content.trim();
  return new Set(Array.from(text, (sign, at) => `${sign}${text[at + 1]}`));
};

/** Of two paragraphs, how much is said in both; nothing of a paragraph and a blank line. */
function countShared(removed: readonly DiffLine[], added: readonly DiffLine[]) {
  const spoken = removed.flatMap((line, i) => Array.from(pairsIn(line), (pair) => ({ pair, i })));
  const holders = groupBy(spoken, ({ pair }) => pair);
  const counts = added.map((line) => {
    const shared = new Uint32Array(removed.length);
    for (const pair of pairsIn(line)) {
      for (const { i } of holders.get(pair) ?? []) shared[i] = (shared[i] ?? 0) + 1;
    }
    return shared;
  });
  const [old, fresh] = [removed, added].map((lines) =>
    lines.map(({ content }) => isBlank(content)),
  );
  return (i: number, j: number): number =>
    old?.[i] === fresh?.[j] ? 1 + (counts[j]?.[i] ?? 0) : 0;
}

function rowOf(old: DiffLine | undefined, fresh: DiffLine | undefined): ComparedRow {
  const isEqual = old?.content === fresh?.content;
  return {
    kind: isEqual ? 'equal' : old && fresh ? 'replace' : old ? 'delete' : 'insert',
    ...(old && { oldContent: old.content, oldLine: old.oldLine }),
    ...(fresh && { newContent: fresh.content, newLine: fresh.newLine }),
  };
}

/** Puts each removed line beside the added one that took its place. */
function pairChanged(lines: readonly DiffLine[]): ComparedRow[] {
  const removed = lines.filter(({ kind }) => kind !== 'insert');
  const added = lines.filter(({ kind }) => kind !== 'delete');
  if (removed.length === lines.length || added.length === lines.length) {
    return lines.map((line) =>
      rowOf(line.kind === 'insert' ? undefined : line, line.kind === 'delete' ? undefined : line),
    );
  }
  if (removed.length * added.length > MOST_PAIRS) {
    const count = Math.max(removed.length, added.length);
    return Array.from({ length: count }, (_, i) => rowOf(removed[i], added[i]));
  }
  const steps = align(removed.length, added.length, countShared(removed, added));
  return steps.map(([i = -1, j = -1]) => rowOf(removed[i], added[j]));
}

/** Only lines with words part one change from the next: blank ones stand between all paragraphs. */
function pairDiffRows(lines: readonly DiffLine[]): ComparedRow[] {
  const rows: ComparedRow[] = [];
  let start = 0;
  for (const [at, line] of lines.entries()) {
    if (line.kind !== 'equal' || isBlank(line.content)) continue;
    rows.push(...pairChanged(lines.slice(start, at)), rowOf(line, line));
    start = at + 1;
  }
  return [...rows, ...pairChanged(lines.slice(start))];
}

/** Leaves out long unchanged stretches, save for the lines next to a change. */
function foldUnchangedRows(rows: readonly ComparedRow[]): SideBySideRow[] {
  const folded: SideBySideRow[] = [];
  let start = 0;
  while (start < rows.length) {
    const isEqual = rows[start]?.kind === 'equal';
    let end = start;
    while (end < rows.length && (rows[end]?.kind === 'equal') === isEqual) end += 1;
    const run = rows.slice(start, end);
    if (!isEqual || run.length <= 2 * diffContextLines) folded.push(...run);
    else {
      const before = start === 0 ? 0 : diffContextLines;
      const after = end === rows.length ? 0 : diffContextLines;
      folded.push(
        ...run.slice(0, before),
        { kind: 'fold', hiddenLines: run.length - before - after },
        ...run.slice(run.length - after),
      );
    }
    start = end;
  }
  return folded;
}

/** Two texts line by line. Of a very long text the diff holds only the places that have changed. */
export function compareTexts({ diff, previousContent, nextContent }: DiffTexts): DiffLine[][] {
  const parts = splitUnifiedDiff(diff);
  if (previousContent === undefined && nextContent === undefined) {
    return parts.map(({ previous, next, oldOffset, newOffset }) =>
      diffLines(linesOf(previous), linesOf(next), oldOffset, newOffset),
    );
  }
  const [previous, next] = [previousContent ?? parts[0]?.previous, nextContent ?? parts[0]?.next];
  return [diffLines(linesOf(previous), linesOf(next))];
}

export const sideBySideRows = (texts: DiffTexts): SideBySideRow[] =>
  compareTexts(texts).flatMap((lines) => foldUnchangedRows(pairDiffRows(lines)));

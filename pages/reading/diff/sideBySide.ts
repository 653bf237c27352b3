import { type DiffLine, diffLines, linesOf } from '../../../shared/lineDiff';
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

/** Puts each removed line beside the added one that took its place. */
function pairDiffRows(lines: readonly DiffLine[]): ComparedRow[] {
  const rows: ComparedRow[] = [];
  let removed: DiffLine[] = [];
  let added: DiffLine[] = [];
  const flush = () => {
    for (let i = 0; i < Math.max(removed.length, added.length); i += 1) {
      const old = removed[i];
      const fresh = added[i];
      rows.push({
        kind: old && fresh ? 'replace' : old ? 'delete' : 'insert',
        ...(old && { oldContent: old.content, oldLine: old.oldLine }),
        ...(fresh && { newContent: fresh.content, newLine: fresh.newLine }),
      });
    }
    removed = [];
    added = [];
  };
  for (const line of lines) {
    if (line.kind === 'delete') removed.push(line);
    else if (line.kind === 'insert') added.push(line);
    else {
      flush();
      const { content, oldLine, newLine } = line;
      rows.push({ kind: 'equal', oldContent: content, oldLine, newContent: content, newLine });
    }
  }
  flush();
  return rows;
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

/** The rows of a comparison. Of a very long text the diff holds only the places that have changed. */
export function sideBySideRows({ diff, previousContent, nextContent }: DiffTexts): SideBySideRow[] {
  const compare = (previous?: string, next?: string, oldOffset = 0, newOffset = 0) =>
    foldUnchangedRows(
      pairDiffRows(diffLines(linesOf(previous), linesOf(next), oldOffset, newOffset)),
    );
  const parts = splitUnifiedDiff(diff);
  if (previousContent === undefined && nextContent === undefined) {
    return parts.flatMap((part) =>
      compare(part.previous, part.next, part.oldOffset, part.newOffset),
    );
  }
  return compare(previousContent ?? parts[0]?.previous, nextContent ?? parts[0]?.next);
}

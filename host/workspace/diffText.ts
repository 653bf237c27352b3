import { type DiffLine, diffLines, linesOf } from '../../shared/lineDiff';
import type { ProjectFileChange } from '../../shared/records/file';

const BEFORE = '--- before';
const AFTER = '+++ after';

const marked = (sign: string, text: string): string[] =>
  text === '' ? [] : [sign + text.replaceAll('\n', `\n${sign}`)];

/** The whole old text, then the whole new one; none when they are equal. */
export const diffText = (before = '', after = ''): string | undefined =>
  before === after
    ? undefined
    : [BEFORE, AFTER, ...marked('-', before), ...marked('+', after)].join('\n');

export function previousContentFromDiff(diff: string | undefined): string | undefined {
  const [before, after, ...lines] = diff?.split('\n') ?? [];
  if (before !== BEFORE || after !== AFTER) return undefined;
  return lines
    .filter((line) => line.startsWith('-'))
    .map((line) => line.slice(1))
    .join('\n');
}

/** What stood in a file before a change, as far as its record tells. */
export const textBefore = ({
  action,
  previousContent,
  diff,
}: ProjectFileChange): string | undefined =>
  action === 'create' ? undefined : (previousContent ?? previousContentFromDiff(diff));

/**
 * A record that holds more would be slow to read. A whole novel fits in: once its author has written on in the rest, an
 * undo leaves that alone, and what is gone stands nowhere else that they could reach.
 */
const LONGEST_PART = 1024 * 1024;

/**
 * Only the lines that differ, with one before them: enough to see what has changed in a whole novel, and never
 * taken for all of it. None where too much differs.
 */
export function diffLongTexts(before: string, after: string): string | undefined {
  const parts: string[] = [];
  let last: DiffLine | undefined;
  for (const line of diffLines(linesOf(before), linesOf(after))) {
    if (line.kind !== 'equal') {
      if (!last || last.kind === 'equal') {
        parts.push(`@@ -${last?.oldLine ?? 1} +${last?.newLine ?? 1} @@`);
        if (last) parts.push(` ${last.content}`);
      }
      parts.push(`${line.kind === 'delete' ? '-' : '+'}${line.content}`);
    }
    last = line;
  }
  const diff = ['--- old', '+++ new', ...parts].join('\n');
  return parts.length > 0 && diff.length <= LONGEST_PART ? diff : undefined;
}

/** The lines that differ in a text that is too long for the record of its change. */
export function changedLines(diff = '') {
  if (!diff.startsWith('--- old\n')) return undefined;
  const lines = diff.split('\n').slice(2);
  const behind = (sign: string) =>
    lines.flatMap((line) => (line.startsWith(sign) ? line.slice(1) : [])).join('\n');
  return { before: behind('-'), after: behind('+') };
}

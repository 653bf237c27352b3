const BYTE_ORDER_MARK = '\uFEFF';
const ANY_BREAK = /\r\n?/g;

/** The text as an editor holds it: one kind of line break and no byte order mark. */
export function editableText(source: string): string {
  const text = source.startsWith(BYTE_ORDER_MARK) ? source.slice(1) : source;
  return text.includes('\r') ? text.replace(ANY_BREAK, '\n') : text;
}

const linesOf = (text: string): string[] => text.match(/[^\r\n]*(?:\r\n?|\n)|[^\r\n]+$/g) ?? [];
const withoutBreak = (line: string): string => line.replace(/[\r\n]+$/, '');

/**
 * Gives an edited text back the byte order mark and the line breaks of the source that it came
 * from. Lines above and below the edit keep their own break, should the source have mixed them.
 */
export function inSourceForm(source: string, edited: string): string {
  const mark = source.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK : '';
  if (!source.includes('\r')) return mark + edited;
  const old = linesOf(source.slice(mark.length));
  const next = linesOf(edited);
  const isSame = (i: number, j: number) =>
    withoutBreak(old[i] ?? '') === withoutBreak(next[j] ?? '') &&
    /[\r\n]$/.test(old[i] ?? '') === /\n$/.test(next[j] ?? '');
  const shorter = Math.min(old.length, next.length);
  let head = 0;
  while (head < shorter && isSame(head, head)) head += 1;
  let tail = 0;
  while (tail < shorter - head && isSame(old.length - 1 - tail, next.length - 1 - tail)) tail += 1;
  const usualBreak = source.includes('\r\n') ? '\r\n' : '\r';
  const changed = next
    .slice(head, next.length - tail)
    .map((line) => line.replace('\n', usualBreak));
  return [mark, ...old.slice(0, head), ...changed, ...old.slice(old.length - tail)].join('');
}

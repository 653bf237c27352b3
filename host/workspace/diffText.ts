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

/** A record that holds more would be slow to read. */
const LONGEST_PART = 256 * 1024;

/**
 * Only the lines that differ, with one before them: enough to see what has changed in a whole novel, and never
 * taken for all of it. None where too much differs.
 */
export function diffLongTexts(before: string, after: string): string | undefined {
  const linesOf = (text: string) => (text === '' ? [] : text.split(/\r?\n/));
  const [old, now] = [linesOf(before), linesOf(after)];
  const shorter = Math.min(old.length, now.length);
  let head = 0;
  while (head < shorter && old[head] === now[head]) head++;
  let tail = 0;
  while (tail < shorter - head && old.at(-1 - tail) === now.at(-1 - tail)) tail++;
  const parts: string[] = [];
  const add = (begin: number, oldEnd: number, newEnd: number) =>
    parts.push(
      `@@ -${begin || 1} +${begin || 1} @@`,
      ...old.slice(Math.max(0, begin - 1), begin).map((line) => ` ${line}`),
      ...old.slice(begin, oldEnd).map((line) => `-${line}`),
      ...now.slice(begin, newEnd).map((line) => `+${line}`),
    );
  if (old.length !== now.length) add(head, old.length - tail, now.length - tail);
  // A name that was changed in all chapters: line stands beside line.
  for (let at = head; old.length === now.length && at < old.length - tail; at++) {
    const begin = at;
    while (at < old.length && old[at] !== now[at]) at++;
    if (at > begin) add(begin, at, at);
  }
  const diff = ['--- old', '+++ new', ...parts].join('\n');
  return parts.length > 0 && diff.length <= LONGEST_PART ? diff : undefined;
}

import { Fragment, type Node } from '@milkdown/kit/prose/model';
import type { Edit } from './edits';
import { isLineBreak } from './lineBreaks';

/** The lines of a paragraph, each with the break that ends it. */
function linesOf({ children }: Node): readonly (readonly Node[])[] {
  const lines: Node[][] = [[]];
  for (const child of children) {
    lines.at(-1)?.push(child);
    if (isLineBreak(child)) lines.push([]);
  }
  return lines;
}

const isSame = (one: readonly Node[] = [], other: readonly Node[] = []) =>
  one.length === other.length && one.every((node, i) => node.eq(other[i] as Node));

function paragraphOf(block: Node, lines: readonly (readonly Node[])[]): Node {
  const words = lines.flat();
  return block.copy(Fragment.from(isLineBreak(words.at(-1)) ? words.slice(0, -1) : words));
}

const MARK = /[*_~`[\]<>$]/;

/** The signs that may mark words together with some in another line, and which kind of letter is beside each. */
const marksIn = (text: string) =>
  (text.match(/.?[*_~`[\]<>$]+.?/gs) ?? []).join('\n').replace(/\p{Script=Han}/gu, '字');

/**
 * Many novels have a single line break between their paragraphs: to Markdown a chapter is one. Only the lines that
 * were edited are written anew, and read together with those beside them.
 */
export function writeLines(
  own: string,
  { before, after }: Pick<Edit, 'before' | 'after'>,
  /** What the paragraph lacks on both sides to stand apart from other blocks. */
  [lineAbove, lineBelow]: readonly [string, string],
  write: (own: string, before: readonly Node[], after: Node) => string,
): string | undefined {
  const [block, now] = [before[0], after[0]];
  const isParagraph = before.length === 1 && after.length === 1 && block?.type.name === 'paragraph';
  if (!isParagraph || now?.type !== block.type) return undefined;
  const source = own.split('\n');
  const [old, lines] = [linesOf(block), linesOf(now)];
  const shorter = Math.min(old.length, lines.length);
  let head = 0;
  while (head < shorter && isSame(old[head], lines[head])) head += 1;
  let tail = 0;
  while (tail < shorter - head && isSame(old.at(-1 - tail), lines.at(-1 - tail))) tail += 1;
  if ((head === 0 && lineAbove) || (tail === 0 && lineBelow)) return undefined;
  const [from, rest] = [Math.max(0, head - 1), Math.max(0, tail - 1)];
  if (source.length !== old.length || from + rest === 0) return undefined;

  const edited = source.slice(from, source.length - rest).join('\n');
  const written = write(
    edited,
    [paragraphOf(block, old.slice(from, old.length - rest))],
    paragraphOf(now, lines.slice(from, lines.length - rest)),
  );
  const [above, below] = [source.slice(0, from), source.slice(source.length - rest)];
  const isAlone =
    marksIn(edited) === marksIn(written) || ![...above, ...below].some((line) => MARK.test(line));
  return isAlone ? [...above, written, ...below].join('\n') : undefined;
}

import type { Node } from '@milkdown/kit/prose/model';
import { diffIndices } from 'node-diff3';
import type { OpenedText } from './keepSource';
import type { Span } from './markdownKit';
import { isEmptyParagraph } from './meaning';

/** One place where the author edited: the blocks that stood there, and those that do now. */
export interface Edit extends Span {
  readonly before: readonly Node[];
  readonly after: readonly Node[];
  readonly previous?: Neighbour;
  readonly next?: Neighbour;
}

interface Neighbour extends Span {
  readonly block: Node;
}

export const hasBlankLine = (gap: string) => /\n[ \t]*\n/.test(gap);

/** Where a tag in the source makes an empty paragraph, any other is as good. */
const sameForAll = (block: Node) => (isEmptyParagraph(block) ? 'empty' : block);

export function editsBetween(
  { text, blocks: old, spans }: OpenedText,
  blocks: readonly Node[],
): readonly Edit[] {
  const neighbour = (index: number): Neighbour | undefined => {
    const [block, span] = [old[index], spans[index]];
    return block && span && { block, ...span };
  };
  const edit = (start: number, end: number, after: readonly Node[]): Edit => {
    const [previous, next] = [neighbour(start - 1), neighbour(end)];
    const gap = previous?.to ?? next?.from ?? text.length;
    const [from, to] = start < end ? [spans[start]?.from, spans[end - 1]?.to] : [];
    const before = old.slice(start, end);
    return { from: from ?? gap, to: to ?? gap, before, after, previous, next };
  };
  const isApart = (index: number) =>
    hasBlankLine(text.slice(spans[index - 1]?.to, spans[index]?.from));

  return diffIndices(old.map(sameForAll), blocks.map(sameForAll)).flatMap(
    ({ buffer1: [start, count], buffer2: [now, length] }) => {
      // Any other empty paragraph is only space on the page, and Markdown keeps none.
      const after = blocks.slice(now, now + length).filter((block) => !isEmptyParagraph(block));
      const isEach = count === after.length && after.every((_, i) => i === 0 || isApart(start + i));
      // Several blocks beside each other, each with an edit of its own.
      return isEach
        ? after.map((block, i) => edit(start + i, start + i + 1, [block]))
        : [edit(start, start + count, after)];
    },
  );
}

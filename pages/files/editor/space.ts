import type { Node } from '@milkdown/kit/prose/model';
import { isEmptyParagraph } from './meaning';

/** The blocks of a page that say something, and how many empty paragraphs stand above each. */
export interface Spaced {
  readonly blocks: readonly Node[];
  readonly spaces: readonly number[];
}

/** Above the first block and below the last there is none: Markdown keeps blank lines only between two. */
export function withoutSpace(page: readonly Node[]): Spaced {
  const blocks: Node[] = [];
  const spaces: number[] = [];
  let space = 0;
  for (const block of page) {
    if (isEmptyParagraph(block)) space += 1;
    else {
      spaces.push(blocks.length > 0 ? space : 0);
      blocks.push(block);
      space = 0;
    }
  }
  return { blocks, spaces };
}

/** Some of these blocks with the space between them. */
export const withSpace = ({ blocks, spaces }: Spaced, start: number, end: number) =>
  blocks.slice(start, end).flatMap((block, i): readonly Node[] => {
    const space = block.type.schema.node('paragraph');
    return [...Array<Node>(i > 0 ? (spaces[start + i] ?? 0) : 0).fill(space), block];
  });

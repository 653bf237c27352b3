import type { Node } from '@milkdown/kit/prose/model';
import type { OpenedText } from './keepSource';

export interface Opened extends OpenedText {
  /** The text with its own line breaks. */
  readonly source: string;
}

/** As many as undo may pass on its way back. */
const MOST = 20;

/**
 * The texts that stood in the editor one after the other. Undo brings back the blocks of an earlier
 * one, and then its bytes are what the author's edits are laid over.
 */
export function openedTexts() {
  const all: { readonly opened: Opened; readonly blocks: Set<Node> }[] = [];
  let current = -1;

  /** The text that these blocks are of. */
  const textOf = (blocks: readonly Node[]): Opened | undefined => {
    if (all.length > 1) {
      const shared = all.map((one) => blocks.filter((block) => one.blocks.has(block)).length);
      const most = Math.max(...shared);
      if (shared[current] !== most) current = shared.lastIndexOf(most);
    }
    return all[current]?.opened;
  };

  return {
    textOf,
    begin(opened: Opened): void {
      all.push({ opened, blocks: new Set(opened.blocks) });
      if (all.length > MOST) all.shift();
      current = all.length - 1;
    },
    /** What the author made of the text, before another takes its place. */
    leave(blocks: readonly Node[]): void {
      textOf(blocks);
      for (const block of blocks) all[current]?.blocks.add(block);
    },
  };
}

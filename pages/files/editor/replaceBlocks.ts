import type { Node } from '@milkdown/kit/prose/model';
import { Selection, type Transaction } from '@milkdown/kit/prose/state';
import { lineNow } from '../replaceText';

/** Headings get their mark for links only once they are shown. */
const isSame = (a: Node, b: Node) =>
  a.hasMarkup(b.type, 'id' in a.attrs ? { ...b.attrs, id: a.attrs.id } : b.attrs) &&
  a.content.eq(b.content);

/** Puts other blocks in the place of those that differ. The caret stays, and undo brings them back. */
export function replaceBlocks(tr: Transaction, blocks: readonly Node[]): Transaction {
  const old = tr.doc.children;
  const shorter = Math.min(old.length, blocks.length);
  const isSameAt = (i: number, j: number) => isSame(old[i] as Node, blocks[j] as Node);
  let head = 0;
  while (head < shorter && isSameAt(head, head)) head += 1;
  let tail = 0;
  while (tail < shorter - head && isSameAt(old.length - 1 - tail, blocks.length - 1 - tail))
    tail += 1;
  const lengthOf = (some: readonly Node[]) => some.reduce((sum, { nodeSize }) => sum + nodeSize, 0);
  const from = lengthOf(old.slice(0, head));
  const to = tr.doc.content.size - lengthOf(old.slice(old.length - tail));
  const { $from, from: caret } = tr.selection;
  const [index, inBlock] = [$from.index(0), caret - $from.posAtIndex($from.index(0), 0)];
  const others = blocks.slice(head, blocks.length - tail);
  tr.replaceWith(from, to, others);
  if (caret <= from || caret >= to) return tr;
  // In the block that the author writes in, wherever it stands between those that have changed.
  const words = (some: readonly Node[]) => some.map(({ textContent }) => textContent);
  const now = lineNow(words(old.slice(head, old.length - tail)), words(others), index - head);
  const place =
    from + lengthOf(others.slice(0, now)) + Math.min(inBlock, others[now]?.nodeSize ?? 0);
  return tr.setSelection(Selection.near(tr.doc.resolve(place)));
}

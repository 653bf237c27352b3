import type { Node } from '@milkdown/kit/prose/model';
import { Selection, type Transaction } from '@milkdown/kit/prose/state';
import { lineNow } from '../replaceText';

/** Headings get their mark for links only once they are shown. */
export const isSame = (a?: Node, b?: Node): boolean =>
  a !== undefined &&
  b !== undefined &&
  a.hasMarkup(b.type, 'id' in a.attrs ? { ...b.attrs, id: a.attrs.id } : b.attrs) &&
  a.content.eq(b.content);

/** Puts other blocks in the place of those that differ. The caret stays, and undo brings them back. */
export function replaceBlocks(tr: Transaction, blocks: readonly Node[]): Transaction {
  const old = tr.doc.children;
  const shorter = Math.min(old.length, blocks.length);
  const isSameAt = (i: number, j: number) => isSame(old[i], blocks[j]);
  let head = 0;
  while (head < shorter && isSameAt(head, head)) head += 1;
  let tail = 0;
  while (tail < shorter - head && isSameAt(old.length - 1 - tail, blocks.length - 1 - tail))
    tail += 1;
  const lengthOf = (some: readonly Node[]) => some.reduce((sum, { nodeSize }) => sum + nodeSize, 0);
  const from = lengthOf(old.slice(0, head));
  const to = tr.doc.content.size - lengthOf(old.slice(old.length - tail));
  const { $from, from: caret } = tr.selection;
  tr.replaceWith(from, to, blocks.slice(head, blocks.length - tail));
  if (caret <= from || caret >= to) return tr;
  // In the row or line that the author writes in, wherever it stands between those that have changed.
  const words = (some: readonly Node[]) => some.map(({ textContent }) => textContent);
  let place = 0;
  let [were, are] = [old, blocks];
  for (let depth = 0; depth <= $from.depth; depth += 1) {
    const now = lineNow(words(were), words(are), $from.index(depth));
    const inside = depth < $from.depth ? 1 : $from.textOffset;
    place += lengthOf(are.slice(0, now)) + Math.min(inside, are[now]?.nodeSize ?? 0);
    [were, are] = [$from.node(depth + 1)?.children ?? [], are[now]?.children ?? []];
  }
  return tr.setSelection(Selection.near(tr.doc.resolve(place)));
}

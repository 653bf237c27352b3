import { isHistoryTransaction } from '@milkdown/kit/prose/history';
import type { Node } from '@milkdown/kit/prose/model';
import { Plugin, PluginKey, Selection, type Transaction } from '@milkdown/kit/prose/state';
import { ReplaceStep } from '@milkdown/kit/prose/transform';
import { $prose } from '@milkdown/kit/utils';
import { diffIndices } from 'node-diff3';
import { lineNow } from '../replaceText';
import { isEmptyParagraph } from './meaning';

// What was deleted, or undone, comes back where it stood, and not behind what others have gone on with there.
ReplaceStep.MAP_BIAS = -1;

const key = new PluginKey<ReadonlySet<string>>('joinBlocks');

/** Whether others have written into the text that stands there. */
export const isJoin = (tr: Transaction): boolean => tr.getMeta(key) !== undefined;

/** Headings get their mark for links only once they are shown. */
const signOf = ({ type, attrs, marks, text, content }: Node): string =>
  JSON.stringify([type.name, { ...attrs, id: undefined }, marks, text, content]);

const sizeOf = (nodes: readonly Node[]): number =>
  nodes.reduce((sum, { nodeSize }) => sum + nodeSize, 0);

const sentencesIn = (text: string): readonly string[] =>
  text.split(/(?<=[。！？])/).filter((sentence) => sentence !== '');

/** What can change by itself: the blocks in a block, and the sentences of a line. */
const partsOf = ({ children, type }: Node): readonly Node[] =>
  children.flatMap((part) =>
    part.isText
      ? sentencesIn(part.text ?? '').map((text) => type.schema.text(text, part.marks))
      : part,
  );

interface Change {
  readonly at: number;
  readonly old: readonly Node[];
  readonly now: readonly Node[];
}

function changesIn(at: number, old: readonly Node[], now: readonly Node[]): readonly Change[] {
  return diffIndices(old.map(signOf), now.map(signOf)).flatMap(
    ({ buffer1: [start, gone], buffer2: [first, added] }) =>
      changesOf({
        at: at + sizeOf(old.slice(0, start)),
        old: old.slice(start, start + gone),
        now: now.slice(first, first + added),
      }),
  );
}

/** Whether a block is still there, with other words in it. */
const goesOn = (old: Node, now: Node): boolean =>
  !old.isInline &&
  !old.isAtom &&
  old.hasMarkup(now.type, 'id' in now.attrs ? { ...now.attrs, id: old.attrs.id } : now.attrs);

/** A block that still has one of its sentences is found by it, and changes only where it says something else. */
function changesOf({ at, old, now }: Change): readonly Change[] {
  const places = new Map(
    now
      .flatMap((block, i) => sentencesIn(block.textContent).map((text) => [text, i] as const))
      .reverse(),
  );
  const changes: Change[] = [];
  let [from, first, place] = [0, 0, at];
  const passTo = (to: number, last: number) => {
    changes.push(
      ...changesOfEach({ at: place, old: old.slice(from, to), now: now.slice(first, last) }),
    );
    place += sizeOf(old.slice(from, to));
    [from, first] = [to, last];
  };
  for (const [i, block] of old.entries()) {
    const found = sentencesIn(block.textContent)
      .map((text) => places.get(text) ?? -1)
      .find((j) => j >= first && goesOn(block, now[j] as Node));
    if (found === undefined) continue;
    passTo(i, found);
    passTo(i + 1, found + 1);
  }
  passTo(old.length, now.length);
  return changes;
}

function changesOfEach({ at, old, now }: Change): readonly Change[] {
  if (old.length !== now.length) return [{ at, old, now }];
  return old.flatMap((one, i) => {
    const [other, place] = [now[i] as Node, at + sizeOf(old.slice(0, i))];
    if (goesOn(one, other)) return changesIn(place + 1, partsOf(one), partsOf(other));
    // The sentence still stands there, with something behind it.
    const isLonger = one.isText && one.sameMarkup(other) && other.text?.startsWith(one.text ?? '');
    return isLonger
      ? { at: place + one.nodeSize, old: [], now: [other.cut(one.nodeSize)] }
      : { at: place, old: [one], now: [other] };
  });
}

/** In an empty paragraph its author is about to write: it stays below what it stood below. */
function withEmpty(now: readonly Node[], old: readonly Node[]): readonly Node[] {
  if (now.some(isEmptyParagraph)) return now;
  const words = (blocks: readonly Node[]) => blocks.map(({ textContent }) => textContent);
  const lines = words(old.filter((block) => !isEmptyParagraph(block)));
  const all = [...now];
  let above = lines.length;
  for (const block of old.toReversed()) {
    if (!isEmptyParagraph(block)) above -= 1;
    else all.splice(above > 0 ? lineNow(lines, words(now), above - 1) + 1 : 0, 0, block);
  }
  return all;
}

/**
 * Puts into a text what others have written there meanwhile. Undo and redo go past it, and take back nothing but their
 * author's own words. Answers nothing where this cannot be done.
 */
export function joinBlocks(tr: Transaction, read: readonly Node[]): Transaction | undefined {
  const blocks = withEmpty(read, tr.doc.children);
  let caret = tr.selection.from;
  const added: string[] = [];
  for (const { at, old, now } of changesIn(0, tr.doc.children, blocks).toReversed()) {
    const [end, size, length] = [at + sizeOf(old), sizeOf(now), tr.doc.nodeSize];
    // In this order, so that nothing new falls between the ends of what its author has written there.
    const isWhole = tr.insert(at, now).doc.nodeSize === length + size;
    if (!isWhole) return undefined;
    tr.delete(at + size, end + size);
    if (caret > at) caret = caret < end ? at + Math.min(caret - at, size) : caret - end + at + size;
    added.push(...now.filter(({ isBlock }) => isBlock).map(String));
  }
  if (tr.selection.empty) tr.setSelection(Selection.near(tr.doc.resolve(caret)));
  tr.setMeta(key, added).setMeta('addToHistory', false);
  return tr.doc.children.map(signOf).join() === blocks.map(signOf).join() ? tr : undefined;
}

/** Where an undo takes back a whole passage, the blocks that others have put between its lines stay. */
export const keepJoined = $prose(
  () =>
    new Plugin<ReadonlySet<string>>({
      key,
      state: {
        init: () => new Set(),
        apply: (tr, joined) => (isJoin(tr) ? new Set([...joined, ...tr.getMeta(key)]) : joined),
      },
      appendTransaction(transactions, before, { doc, tr }) {
        const step = transactions.find(isHistoryTransaction);
        const joined = key.getState(before);
        if (!step || !joined?.size) return undefined;
        const kept = new Set(doc.children);
        /** A redo may just have brought it back. */
        const isThere = (block: string) => {
          let isFound = false;
          doc.descendants((node) => {
            isFound ||= node.isBlock && String(node) === block;
            return !isFound && !node.isTextblock;
          });
          return isFound;
        };
        before.doc.descendants((node, place, parent) => {
          if (kept.has(node)) return false;
          const { pos, deletedAfter } = step.mapping.mapResult(place);
          const isGone = deletedAfter && joined.has(String(node)) && !isThere(String(node));
          if (!isGone) return !node.isTextblock;
          const at = tr.mapping.map(pos);
          const around = tr.doc.resolve(at);
          let { depth } = around;
          while (depth > 0 && around.node(depth).type !== parent?.type) depth -= 1;
          tr.insert(depth < around.depth ? around.after(depth + 1) : at, node);
          return false;
        });
        return tr.docChanged ? tr : undefined;
      },
    }),
);

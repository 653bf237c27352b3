import { Fragment, type Node } from '@milkdown/kit/prose/model';
import { Selection, type Transaction } from '@milkdown/kit/prose/state';
import { changedSentences } from '../../../shared/joinTexts';
import { isLineBreak } from './lineBreaks';
import { isEmptyParagraph } from './meaning';
import { isSame, replaceBlocks } from './replaceBlocks';

/** A letter for each kind of block, and for each thing in a text that is none itself. */
const signs = new Map<string, string>();
const FIRST_SIGN = 0xe000;
const NO_WORDS = /[\r\n\ue000-\uf8ff]+/;

function signOf(node: Node): string {
  if (isLineBreak(node)) return '\r';
  if (node.type.name === 'paragraph') return '\n';
  // Headings get their mark for links only once they are shown.
  const kind = JSON.stringify([node.type.name, { ...node.attrs, id: undefined }]);
  const sign = signs.get(kind) ?? String.fromCharCode(FIRST_SIGN + signs.size);
  signs.set(kind, sign);
  return sign;
}

/** Blocks as a text that has one letter for each place in them. */
const lettersOf = (nodes: readonly Node[]): string =>
  nodes
    .map((node) => {
      if (node.isText) return node.text;
      return node.isLeaf ? signOf(node) : `${signOf(node)}${lettersOf(node.children)}\n`;
    })
    .join('');

const withWords = (blocks: readonly Node[]) => blocks.filter((block) => !isEmptyParagraph(block));

/**
 * Puts into a text what others have written there meanwhile, sentence by sentence. Undo and redo go past it, and take back
 * nothing but their author's own words.
 */
export function joinBlocks(tr: Transaction, read: readonly Node[], added: Set<string>) {
  const blocks = withWords(read);
  const target = tr.doc.copy(Fragment.from(blocks));
  const empty: { readonly at: number; readonly size: number }[] = [];
  tr.doc.forEach((block, at) => {
    if (isEmptyParagraph(block)) empty.push({ at, size: block.nodeSize });
  });
  /** Markdown knows no empty paragraphs. In one of them the author is about to write: what is new comes behind it. */
  const placeOf = (letter: number) =>
    empty.reduce((place, { at, size }) => (at <= place ? place + size : place), letter);
  const before = lettersOf(withWords(tr.doc.children));
  let grown = 0;
  const changes = changedSentences(before, lettersOf(blocks)).map(({ from, to, insert }) => {
    const start = from + grown;
    const end = start + insert.length;
    grown = end - to;
    const isNew = from === to;
    for (const line of isNew ? insert.split(NO_WORDS) : []) if (line) added.add(line);
    return [placeOf(from), placeOf(to), target.slice(start, end)] as const;
  });
  const { selection } = tr;
  for (const [from, to, words] of changes.toReversed()) tr.replace(from, to, words);
  const joined = withWords(tr.doc.children);
  const isWhole =
    joined.length === blocks.length && joined.every((block, i) => isSame(block, blocks[i]));
  if (!isWhole) replaceBlocks(tr, read);
  else if (selection.empty) {
    tr.setSelection(Selection.near(tr.doc.resolve(tr.mapping.map(selection.from, -1))));
  }
  return tr.setMeta('isJoin', true).setMeta('addToHistory', false);
}

/**
 * What others have put among words that had come as one, such as a pasted page, stays when these are undone. A redo brings
 * it along with them, and the one that had stayed goes.
 */
export function keepAdded(undone: Transaction, tr: Transaction, added: ReadonlySet<string>) {
  const [were = '', are = ''] = [undone.before, undone.doc].map(({ children }) =>
    lettersOf(children),
  );
  for (const words of added) {
    const at = were.indexOf(words);
    const isOnce = are.includes(words) && are.indexOf(words) === are.lastIndexOf(words);
    if (at < 0 || isOnce) continue;
    const { parent } = undone.before.resolve(at);
    const edge = parent.textContent === words ? 1 : 0;
    const [from, to] = [at - edge, at + words.length + edge];
    const place = tr.mapping.map(undone.mapping.map(from));
    if (are.includes(words)) tr.delete(place, place + to - from);
    else tr.replace(place, place, undone.before.slice(from, to));
  }
  return tr.setMeta('addToHistory', false);
}

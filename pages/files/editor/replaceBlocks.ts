import { Fragment, type Node } from '@milkdown/kit/prose/model';
import { Selection, type Transaction } from '@milkdown/kit/prose/state';
import { ReplaceStep } from '@milkdown/kit/prose/transform';
import { changedSentences } from '../../../shared/changedSentences';
import { isLineBreak } from './lineBreaks';
import { isEmptyParagraph } from './meaning';

/** A letter for each kind of block, and for each thing in a text that is none itself. */
const signs = new Map<string, string>();
const FIRST_SIGN = 0xe000;
const NO_WORDS = /[\r\n\ue000-\uf8ff]+/;

/** Headings get their mark for links only once they are shown. */
const kindOf = ({ type, attrs }: Node) => JSON.stringify([type.name, { ...attrs, id: undefined }]);

function signOf(node: Node): string {
  if (isLineBreak(node)) return '\r';
  if (node.type.name === 'paragraph') return '\n';
  const kind = kindOf(node);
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

const isSame = (one: Node, other: Node): boolean =>
  kindOf(one) === kindOf(other) && one.content.eq(other.content);

/**
 * Puts other blocks in the place of those that stand there, sentence by sentence: the caret stays where it is, and so do
 * the places of the steps that can be undone. Answers the lines that are new.
 */
export function replaceBlocks(tr: Transaction, blocks: readonly Node[]): readonly string[] {
  const { selection, doc } = tr;
  const target = doc.copy(Fragment.from(blocks));
  // Markdown knows no empty paragraphs. In this one the author is about to write: it stays below what it stood below.
  const own = selection.$from.depth > 0 ? selection.$from.node(1) : undefined;
  const free = own && isEmptyParagraph(own) ? own : undefined;
  const others = (page: Node) => page.children.filter((block) => block !== free);
  const placeOf = (letter: number) =>
    free && selection.$from.before(1) <= letter ? letter + free.nodeSize : letter;
  let grown = 0;
  const changes = changedSentences(lettersOf(others(doc)), lettersOf(blocks)).map((change) => {
    const start = change.from + grown;
    const end = start + change.insert.length;
    grown = end - change.to;
    return { ...change, words: target.slice(start, end) };
  });
  for (const { from, to, words } of changes.toReversed()) {
    const [start, end] = [placeOf(from), placeOf(to)];
    // Words that fit as they are stay whole: made fit, a row would come into a cell of the one above it.
    if (tr.maybeStep(new ReplaceStep(start, end, words)).failed) tr.replace(start, end, words);
  }
  const caret = tr.mapping.map(selection.from, -1);
  const now = tr.doc;
  const isEach = others(now).length === blocks.length;
  if (!isEach) tr.replaceWith(0, now.content.size, target.content);
  // What is bold or a link has no letter of its own.
  const rest = blocks.values();
  now.forEach((block, place) => {
    const other = block === free ? block : rest.next().value;
    if (isEach && other && !isSame(block, other))
      tr.replaceWith(place, place + block.nodeSize, other);
  });
  const end = tr.doc.content.size;
  if (selection.empty) tr.setSelection(Selection.near(tr.doc.resolve(Math.min(caret, end))));
  return changes.flatMap(({ from, to, insert }) =>
    from === to ? insert.split(NO_WORDS).filter(Boolean) : [],
  );
}

/**
 * What others have put among words that had come as one, such as a pasted page, stays when these are undone. A redo brings
 * it along with them, and the one that had stayed goes.
 */
export function keepAdded(
  undone: Transaction,
  tr: Transaction,
  /** Each of them with whether an undo has left it without the words around. */
  added: Map<string, boolean>,
  isRedo: boolean,
) {
  const [were = '', are = ''] = [undone.before, undone.doc].map(({ children }) =>
    lettersOf(children),
  );
  for (const [words, isLeft] of added) {
    const at = were.indexOf(words);
    const isMore = are.split(words).length > were.split(words).length;
    // The author may have written the same elsewhere, or have taken it out.
    if (at < 0 || !(isRedo ? isLeft && isMore : !are.includes(words))) continue;
    added.set(words, !isRedo);
    const { parent } = undone.before.resolve(at);
    const edge = parent.textContent === words ? 1 : 0;
    const [from, to] = [at - edge, at + words.length + edge];
    const place = tr.mapping.map(undone.mapping.map(from));
    if (isRedo) tr.delete(place, place + to - from);
    else tr.replace(place, place, undone.before.slice(from, to));
  }
  return tr.setMeta('addToHistory', false);
}

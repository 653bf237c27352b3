// The composer's field holds plain text and tokens. A token is an element that cannot be edited
// inside; in the text it counts as its value, whatever it shows. Lines end at line breaks in the
// text, and where the browser has given one an element of its own.

export const TOKEN_KIND = 'data-composer-reference-token';
export const TOKEN_VALUE = 'data-composer-token-value';

const isElement = (node: Node): node is Element => node.nodeType === Node.ELEMENT_NODE;

const tokenValue = (node: Node): string | null =>
  isElement(node) ? node.getAttribute(TOKEN_VALUE) : null;

const isBlock = (node: Node) => node.nodeName === 'DIV' || node.nodeName === 'P';

/** Something in the field, with the text that it stands for and where that begins. */
interface Piece {
  readonly node: Node;
  readonly text: string;
  readonly start: number;
}

const endOf = ({ text, start }: Piece) => start + text.length;

/** Letters and signs of a path, which would become one word with a name beside them. */
const RUNS_INTO = /[\w./\\:~@-]$/;
const RUNS_ON = /^[\w./\\@-]/;

function neighbour(node: Node, side: 'previousSibling' | 'nextSibling'): Node | null {
  let next = node[side];
  while (next?.nodeValue === '') next = next[side];
  return next;
}

/** An author sees where a token ends, and types no blank there; in the text it takes one. */
function apart(token: Node, value: string): string {
  const before = neighbour(token, 'previousSibling');
  const behind = neighbour(token, 'nextSibling');
  const next = behind && (tokenValue(behind) ?? behind.nodeValue);
  const [left, right] = [RUNS_INTO.test(before?.nodeValue ?? ''), RUNS_ON.test(next ?? '')];
  return `${left ? ' ' : ''}${value}${right ? ' ' : ''}`;
}

const isLastInLine = ({ nextSibling: next }: Node) => !next || isBlock(next);

/** A break at the end of a line shows nothing but that the line after it is there, and empty. */
function textOf(node: Node): string {
  const value = tokenValue(node);
  if (value !== null) return apart(node, value);
  const text = node.nodeName === 'BR' ? '\n' : (node.nodeValue ?? '');
  return isLastInLine(node) && text.endsWith('\n') ? text.slice(0, -1) : text;
}

function piecesOf(field: Node): readonly Piece[] {
  const pieces: Piece[] = [];
  let length = 0;
  let beginsLine = false;
  const visit = (parent: Node) => {
    for (const node of parent.childNodes) {
      if (isBlock(node)) {
        beginsLine = true;
        visit(node);
        beginsLine = true;
        continue;
      }
      // Edits leave empty texts behind.
      if (node.nodeValue === '') continue;
      if (beginsLine && pieces.length > 0) length += 1;
      beginsLine = false;
      const piece = { node, text: textOf(node), start: length };
      pieces.push(piece);
      length = endOf(piece);
    }
  };
  visit(field);
  return pieces;
}

function joined(pieces: readonly Piece[]): string {
  let text = '';
  for (const piece of pieces) text += '\n'.repeat(piece.start - text.length) + piece.text;
  return text;
}

export const readComposerText = (field: Node): string => joined(piecesOf(field));

export interface TokenSpan {
  readonly element: Element;
  readonly start: number;
  readonly end: number;
}

export const listComposerTokenSpans = (field: Element): TokenSpan[] =>
  piecesOf(field).flatMap((piece) => {
    const { node, start } = piece;
    return tokenValue(node) === null
      ? []
      : [{ element: node as Element, start, end: endOf(piece) }];
  });

/** How much text stands before a place in the field. */
function offsetOf(field: Element, container: Node, offset: number): number {
  const pieces = piecesOf(field);
  const next = container.childNodes[offset];
  const within = pieces.find(({ node }) => node === container || node.contains(container));
  if (within) return within.start + Math.min(offset, within.text.length);
  const after = next && pieces.find(({ node }) => next.contains(node));
  if (after) return after.start;
  const before = pieces.findLast(({ node }) => container.contains(node)) ?? pieces.at(-1);
  return before ? endOf(before) : 0;
}

/** What is selected; where nothing is, the place of the caret, which begins at the end. */
export function selectedComposerSpan(field: Element): Omit<TokenSpan, 'element'> {
  const selection = getSelection();
  const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined;
  if (!range || !field.contains(range.commonAncestorContainer)) {
    const { length } = readComposerText(field);
    return { start: length, end: length };
  }
  return {
    start: offsetOf(field, range.startContainer, range.startOffset),
    end: offsetOf(field, range.endContainer, range.endOffset),
  };
}

export const getComposerCaretOffset = (field: Element): number => selectedComposerSpan(field).start;

/** Inside a token there is no place, only before and after it. */
export function setComposerCaretOffset(field: Element, offset: number): void {
  const piece = piecesOf(field).find((candidate) => offset <= endOf(candidate));
  const range = document.createRange();
  range.selectNodeContents(field);
  range.collapse(false);
  if (piece) {
    const { node, start } = piece;
    if (node.nodeType === Node.TEXT_NODE) range.setStart(node, offset - start);
    else if (offset <= start) range.setStartBefore(node);
    else range.setStartAfter(node);
    range.collapse(true);
  }
  const selection = getSelection();
  selection?.removeAllRanges();
  selection?.addRange(range);
}

/** Draws the field anew as one edit of the author's, which can be undone. */
export function replaceComposerContent(field: HTMLElement, content: Element): void {
  // First, since the browser measures a text as soon as it comes. An undo may bring back a long row.
  field.classList.add(...content.classList);
  getSelection()?.selectAllChildren(field);
  const { contentEditable } = field;
  // Where only plain text can be edited, the command would take tokens for their labels.
  field.contentEditable = 'true';
  if (content.firstChild) document.execCommand('insertHTML', false, content.innerHTML);
  else document.execCommand('delete');
  field.contentEditable = contentEditable;
}

/** Out of the page for a moment, a field has nothing left that the browser could undo. */
export function forgetComposerEdits(field: HTMLElement): void {
  const { parentNode, nextSibling } = field;
  field.remove();
  parentNode?.insertBefore(field, nextSibling);
}

const MARGIN = 4;

export function scrollComposerCaretIntoView(field: HTMLElement): void {
  const selection = getSelection();
  const range =
    selection?.isCollapsed && selection.rangeCount ? selection.getRangeAt(0) : undefined;
  if (!range || !field.contains(range.startContainer)) return;
  const [caret = undefined] = range.getClientRects();
  const view = field.getBoundingClientRect();
  if (!caret) {
    // An empty line has no rectangle; nearly always it is the last one.
    if (getComposerCaretOffset(field) >= readComposerText(field).length) {
      field.scrollTop = field.scrollHeight;
    }
  } else if (caret.bottom > view.bottom - MARGIN) {
    field.scrollTop += caret.bottom - view.bottom + MARGIN;
  } else if (caret.top < view.top + MARGIN) field.scrollTop -= view.top + MARGIN - caret.top;
}

// The composer's field holds plain text and tokens. A token is an element that cannot be edited
// inside; in the text it counts as its value, whatever it shows.

export const TOKEN_KIND = 'data-composer-reference-token';
export const TOKEN_VALUE = 'data-composer-token-value';

/** Elements that stand on a line of their own. */
const lineBreakTags: ReadonlySet<string> = new Set(['DIV', 'P']);

const isElement = (node: Node): node is Element => node.nodeType === Node.ELEMENT_NODE;

const tokenValue = (node: Node): string | null =>
  isElement(node) ? node.getAttribute(TOKEN_VALUE) : null;

const isBlock = (node: Node) => isElement(node) && lineBreakTags.has(node.tagName);

function textOf(node: Node): string {
  if (node.nodeType === Node.TEXT_NODE) return node.nodeValue ?? '';
  const value = tokenValue(node);
  if (value !== null) return value;
  if (node.nodeName === 'BR') return '\n';
  const nodes = [...node.childNodes];
  if (!isBlock(node)) return nodes.map(textOf).join('');
  // A break at the end of a line only keeps the empty line open.
  if (nodes.at(-1)?.nodeName === 'BR') nodes.pop();
  return `\n${nodes.map(textOf).join('')}`;
}

const composerTextLength = (node: Node): number => textOf(node).length;

/** The field is a block, and its first line may be one too: those line breaks are not the author's. */
export const readComposerText = (field: Element): string => textOf(field).replace(/^\n{1,2}/, '');

export interface TokenSpan {
  readonly element: Element;
  readonly start: number;
  readonly end: number;
}

export function listComposerTokenSpans(field: Element): TokenSpan[] {
  return [...field.querySelectorAll(`[${TOKEN_VALUE}]`)].map((element) => {
    const start = offsetOf(field, element.parentNode ?? field, indexIn(element));
    return { element, start, end: start + composerTextLength(element) };
  });
}

const indexIn = (node: Node) => [...(node.parentNode?.childNodes ?? [])].indexOf(node as ChildNode);

/** How much text stands before a place in the field. */
function offsetOf(field: Element, container: Node, offset: number): number {
  const before = document.createRange();
  before.setStart(field, 0);
  before.setEnd(container, offset);
  return composerTextLength(before.cloneContents());
}

export function getComposerCaretOffset(field: Element): number {
  const range = getSelection()?.rangeCount ? getSelection()?.getRangeAt(0) : undefined;
  if (!range || !field.contains(range.startContainer)) return readComposerText(field).length;
  return offsetOf(field, range.startContainer, range.startOffset);
}

/** Finds a place in the field; inside a token there is none, only before and after it. */
function placeAt(parent: Node, offset: number): readonly [Node, number] | number {
  let left = offset;
  for (const [index, node] of [...parent.childNodes].entries()) {
    const length = composerTextLength(node);
    if (left > length) {
      left -= length;
      continue;
    }
    if (node.nodeType === Node.TEXT_NODE) return [node, left];
    if (!isBlock(node)) return [parent, left === 0 ? index : index + 1];
    const inner = placeAt(node, Math.max(0, left - 1));
    return typeof inner === 'number' ? [node, node.childNodes.length] : inner;
  }
  return left;
}

export function setComposerCaretOffset(field: Element, offset: number): void {
  const place = placeAt(field, offset);
  const range = document.createRange();
  if (typeof place === 'number') range.selectNodeContents(field);
  else range.setStart(...place);
  range.collapse(typeof place !== 'number');
  const selection = getSelection();
  selection?.removeAllRanges();
  selection?.addRange(range);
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

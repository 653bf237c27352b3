import { Fragment, type Node, type ResolvedPos, Slice } from '@milkdown/kit/prose/model';
import { Selection, type Transaction } from '@milkdown/kit/prose/state';
import type { EditorView } from '@milkdown/kit/prose/view';
import { copiedTable, isTable } from './pastedCells';

const isList = (block?: Node | null) => block?.type.name.endsWith('_list') === true;
const isQuote = (block?: Node | null) => block?.type.name === 'blockquote';

/** Whether a selection ended before the first letter of this block: nothing of it is in there. */
export const isOnlyBegun = (block: Node, openEnd: number): boolean =>
  openEnd > 0 && block.nodeSize === 2 * openEnd;

/** The blocks that are selected as a whole, where the selection ended at the beginning of another or in a table. */
function wholeBlocks(content: Fragment, openEnd: number): Fragment | undefined {
  const { lastChild: last, childCount } = content;
  if (!last || openEnd === 0) return undefined;
  if (isOnlyBegun(last, openEnd)) {
    return childCount > 1 ? content.cut(0, content.size - last.nodeSize) : undefined;
  }
  // What stands behind the caret belongs into no cell.
  if (isTable(last)) {
    const whole = last.type.createAndFill(last.attrs, last.content);
    return whole ? content.replaceChild(childCount - 1, whole) : undefined;
  }
  const inner = wholeBlocks(last.content, openEnd - 1);
  return inner && content.replaceChild(childCount - 1, last.copy(inner));
}

/** A block of which only the end was selected is one by itself, and so is an item without the one around it. */
function closed(content: Fragment, openStart: number): Fragment {
  const first = content.firstChild;
  if (!first || first.isTextblock || openStart === 0) return content;
  const item = first.firstChild;
  const inner = item?.childCount === 1 && item.firstChild;
  if (isList(first) && inner && isList(inner)) {
    const items = inner.content.append(first.content.cut(item.nodeSize));
    return closed(content.replaceChild(0, first.copy(items)), openStart - 2);
  }
  const whole = first.type.createAndFill(first.attrs, closed(first.content, openStart - 1));
  return content.replaceChild(0, whole ?? first);
}

/** Words of a quote that go into one are no quote in it. */
function withoutQuotesAround($from: ResolvedPos, slice: Slice): Slice {
  let { content, openStart, openEnd } = slice;
  for (let depth = 1; depth < $from.depth; depth += 1) {
    if (!isQuote($from.node(depth))) continue;
    if (isQuote(content.firstChild)) openStart = Math.max(0, openStart - 1);
    if (isQuote(content.lastChild)) openEnd = Math.max(0, openEnd - 1);
    const blocks = content.content.flatMap((block) => (isQuote(block) ? block.children : block));
    content = Fragment.from(blocks);
  }
  return new Slice(content, openStart, openEnd);
}

/** Two lists in a row would be written with two signs. */
function joinLists(tr: Transaction, place: number): void {
  const { nodeBefore, nodeAfter } = tr.doc.resolve(place);
  if (isList(nodeBefore) && nodeBefore?.type === nodeAfter?.type) tr.join(place);
}

/**
 * Puts whole blocks at the caret. They stay what they were, and so does what stands there: before a
 * block they go above it, and within one its rest begins another of its kind.
 */
function placeWhole(tr: Transaction, blocks: Fragment, openStart: number): Transaction {
  const { $from } = tr.selection;
  const { parent, depth } = $from;
  const [top, place] = [$from.node(1), $from.before(1)];
  const isFree = top.type.name === 'paragraph' && top.childCount === 0;
  const isBefore = $from.pos === place + depth && (top.isTextblock || isList(top));
  if (isFree || (isBefore && parent.childCount > 0)) {
    const own = closed(blocks, openStart);
    const end = place + own.size;
    tr.replaceWith(place, isFree ? place + top.nodeSize : place, own);
    if (isFree) tr.setSelection(Selection.near(tr.doc.resolve(end), -1));
    joinLists(tr, end);
    joinLists(tr, place);
    return tr;
  }

  const isBehindAll = $from.parentOffset === parent.content.size;
  const rest = isBehindAll ? parent.type.schema.node('paragraph') : parent.copy();
  const list = depth > 2 ? $from.node(-2) : undefined;
  if (!list || !isList(list)) {
    return tr.replaceSelection(new Slice(blocks.addToEnd(rest), openStart, 1));
  }
  const item = $from.node(-1);
  const next = item.copy(Fragment.from(rest));
  const last = blocks.lastChild;
  if (last?.type === list.type) {
    const longer = last.copy(last.content.addToEnd(next));
    return tr.replaceSelection(
      new Slice(blocks.replaceChild(blocks.childCount - 1, longer), openStart, 3),
    );
  }
  const items = list.copy(Fragment.from([item.copy(blocks), next]));
  return tr.replaceSelection(new Slice(Fragment.from(items), openStart + 2, 3));
}

/** Blocks in the place of the selection; nothing, where the kit would do the same. */
export function placeBlocks(tr: Transaction, copied: Slice): Transaction | undefined {
  const { $from } = tr.deleteSelection().selection;
  const { parent, parentOffset, depth } = $from;
  const isKept = parent.type.spec.code || $from.node(-1)?.type.spec.tableRole;
  if (depth === 0 || isKept) return undefined;
  const slice = withoutQuotesAround($from, copiedTable(copied) ?? copied);
  // A heading stays one, whatever goes above it.
  const isBeforeHeading =
    parent.type.name === 'heading' && parentOffset === 0 && parent.childCount > 0;
  const isClosed = slice.openStart + slice.openEnd === 0 && slice.content.firstChild?.isBlock;
  const isWhole = isClosed || (isBeforeHeading && slice.content.childCount > 1);
  // The words of one cell are no table.
  const isOfCell = isTable(slice.content.firstChild) && slice.openStart === slice.openEnd;
  const whole =
    (isOfCell ? undefined : wholeBlocks(slice.content, slice.openEnd)) ??
    (isWhole ? slice.content : undefined);
  if (whole) return placeWhole(tr, whole, slice.openStart);
  return slice.content.eq(copied.content) ? undefined : tr.replaceSelection(slice);
}

/** Pastes blocks of a document; answers whether it did. */
export function pasteBlocks(view: EditorView, slice: Slice): boolean {
  const tr = placeBlocks(view.state.tr, slice);
  if (tr) view.dispatch(tr.setMeta('paste', true).setMeta('uiEvent', 'paste').scrollIntoView());
  return tr !== undefined;
}

/** Drops what was selected where the mouse is; the kit would put it between two blocks. */
export function dropBlocks(
  view: EditorView,
  { clientX, clientY }: DragEvent,
  slice: Slice,
  isMoved: boolean,
): boolean {
  const place = view.posAtCoords({ left: clientX, top: clientY });
  // What is dragged by its handle is one block.
  if (!place || slice.openStart === 0) return false;
  const { tr } = view.state;
  if (isMoved) tr.deleteSelection();
  const caret = Selection.near(tr.doc.resolve(tr.mapping.map(place.pos)));
  const moved = placeBlocks(tr.setSelection(caret), slice) ?? tr.replaceSelection(slice);
  view.dispatch(moved.setMeta('uiEvent', 'drop'));
  return true;
}

import { Fragment, type Node, Slice } from '@milkdown/kit/prose/model';
import { CellSelection, handlePaste, isInTable, selectedRect } from '@milkdown/kit/prose/tables';
import type { EditorView } from '@milkdown/kit/prose/view';

export const isTable = (block?: Node | null): boolean => block?.type.spec.tableRole === 'table';

/**
 * The rows that were copied out of a table; none, where these are the words of one cell. Rows without a
 * head the kit puts into a table with an empty one, also where the head stands above that table.
 */
function rowsIn({ content }: Slice): readonly Node[] {
  if (isTable(content.firstChild) && content.childCount > 1) return [];
  const rows = content.content.flatMap((block) => {
    const [head, ...others] = isTable(block) ? block.children : [block];
    return head?.textContent === '' && others.length > 0 ? others : [head ?? block, ...others];
  });
  const isOfTable = rows.every(({ type }) => type.spec.tableRole === 'row');
  return isOfTable && (rows.length > 1 || (rows[0]?.childCount ?? 0) > 1) ? rows : [];
}

/**
 * Only the first row of a table is its head, wherever the cells come from. They are aligned like the
 * others in their column.
 */
const asRows = (rows: readonly Node[], hasHead: boolean, columns: readonly Node[] = []): Fragment =>
  Fragment.from(
    rows.map((row, i) => {
      const { schema } = row.type;
      const isHead = hasHead && i === 0;
      const cells = row.children.map(({ attrs, content }, column) =>
        schema.node(
          isHead ? 'table_header' : 'table_cell',
          columns[column]?.attrs ?? attrs,
          content,
        ),
      );
      return schema.node(isHead ? 'table_header_row' : 'table_row', null, cells);
    }),
  );

/** What was copied out of a table, as a table of its own. */
export function copiedTable(slice: Slice): Slice | undefined {
  const { firstChild: first, childCount } = slice.content;
  const isWhole = isTable(first) && childCount === 1 && first?.type.validContent(first.content);
  const rows = rowsIn(slice);
  const { table } = rows[0]?.type.schema.nodes ?? {};
  const own = isWhole ? first : table?.createAndFill(null, asRows(rows, true));
  return own ? new Slice(Fragment.from(own), 0, 0) : undefined;
}

/** A cell is one paragraph: several become lines in it. Nothing, where a picture or a rule is among them. */
function linesIn({ content }: Slice): Node | undefined {
  const words: Node[] = [];
  let fits = true;
  content.descendants((block) => {
    if (block.isBlock && block.isAtom) fits = false;
    if (!block.isTextblock || block.childCount === 0) return;
    if (words.length > 0) words.push(block.type.schema.node('hardbreak'));
    words.push(...block.children);
  });
  return fits ? words[0]?.type.schema.node('paragraph', null, words) : undefined;
}

/** Cells that are pasted into a table take the place of others, and words stay in their cell. */
export function pasteIntoTable(view: EditorView, event: ClipboardEvent, slice: Slice): boolean {
  const { state } = view;
  const { schema, selection, tr } = state;
  if (!isInTable(state)) return false;
  const lines = linesIn(slice);
  let rows = rowsIn(slice);
  if (rows.length === 0 && lines) {
    if (!(selection instanceof CellSelection)) {
      tr.replaceSelection(new Slice(Fragment.from(lines), 1, 1));
      view.dispatch(tr.setMeta('paste', true).setMeta('uiEvent', 'paste').scrollIntoView());
      return true;
    }
    rows = [schema.node('table_row', null, schema.node('table_cell', null, lines))];
  }
  if (rows.length === 0) return false;
  const { table, top, bottom, left } = selectedRect(state);
  // Where more rows are selected than were copied, these are repeated.
  const length = Math.max(rows.length, bottom - top);
  const all = Array.from({ length }, (_, i) => rows[i % rows.length] as Node);
  const columns = table.firstChild?.children.slice(left);
  return handlePaste(view, event, new Slice(asRows(all, top === 0, columns), 0, 0));
}

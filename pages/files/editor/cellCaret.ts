import { tableBlockView } from '@milkdown/kit/component/table-block';
import { tableSchema } from '@milkdown/kit/preset/gfm';
import { TextSelection } from '@milkdown/kit/prose/state';
import type { EditorView, NodeViewConstructor } from '@milkdown/kit/prose/view';
import { $view } from '@milkdown/kit/utils';

/**
 * A click puts the caret where it was made. The kit would select the whole cell with the first one: typed
 * words would go to its end, and Backspace would take all that stands there. The handles beside a row are the
 * kit's alone: the editor would select the table, and go to its beginning.
 */
export const cellCaret = $view(
  tableSchema.node,
  (): NodeViewConstructor =>
    (...place) => {
      const table = tableBlockView.view(...place);
      const stopEvent = table.stopEvent?.bind(table);
      table.stopEvent = (event) =>
        /^(?:mouse|pointer)down$/.test(event.type)
          ? event.target instanceof Element && event.target.closest('.handle, button') !== null
          : stopEvent?.(event) === true;
      const [, view] = place;
      // The kit selects the row or column that its button has added, and leaves the keys with the button.
      table.dom.addEventListener('click', ({ target }) => {
        if (!(target instanceof Element && target.closest('.add-button'))) return;
        const { selection, tr } = view.state;
        view.dispatch(tr.setSelection(TextSelection.near(selection.$from)));
        view.focus();
      });
      return table;
    },
);

/** Three clicks select the words of a cell. The cell itself would be pasted elsewhere as a table. */
export function selectWordsOfCell(view: EditorView, place: number): boolean {
  const { doc, tr } = view.state;
  const $place = doc.resolve(place);
  if (!$place.parent.isTextblock || !$place.node(-1)?.type.spec.tableRole) return false;
  view.dispatch(tr.setSelection(TextSelection.create(doc, $place.start(), $place.end())));
  return true;
}

import { listItemBlockView } from '@milkdown/kit/component/list-item-block';
import { listItemSchema } from '@milkdown/kit/preset/commonmark';
import type { Node } from '@milkdown/kit/prose/model';
import type { Transaction } from '@milkdown/kit/prose/state';
import type { EditorView, NodeViewConstructor } from '@milkdown/kit/prose/view';
import { $view } from '@milkdown/kit/utils';

/** The document as it was when the last item of a list was drawn in an editor. */
const drawn = new WeakMap<EditorView, Node>();
const views = new WeakMap<EditorView, EditorView>();

/** The editor as the view of a list item sees it: once something was typed, the caret is left alone. */
function withOwnCaret(view: EditorView): EditorView {
  const known = views.get(view);
  if (known) return known;
  const dispatch = (tr: Transaction) => {
    if (tr.docChanged || view.state.doc === drawn.get(view)) view.dispatch(tr);
  };
  const own = new Proxy(view, {
    get(_, name) {
      const value = Reflect.get(view, name, view);
      if (name === 'dispatch') return dispatch;
      return typeof value === 'function' ? value.bind(view) : value;
    },
  });
  views.set(view, own);
  return own;
}

/**
 * A frame after a list item has been drawn, the kit puts the caret back where it was. Whoever types fast
 * would find the next letters before the first.
 */
export const listCaret = $view(
  listItemSchema.node,
  (): NodeViewConstructor =>
    (node, view, ...place) => {
      drawn.set(view, view.state.doc);
      return listItemBlockView.view(node, withOwnCaret(view), ...place);
    },
);

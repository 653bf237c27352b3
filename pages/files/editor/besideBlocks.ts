import { customInputRulesKey } from '@milkdown/kit/prose';
import { GapCursor } from '@milkdown/kit/prose/gapcursor';
import {
  NodeSelection,
  Plugin,
  Selection,
  TextSelection,
  type Transaction,
} from '@milkdown/kit/prose/state';
import { ReplaceStep, type Step } from '@milkdown/kit/prose/transform';
import type { EditorView } from '@milkdown/kit/prose/view';
import { $prose } from '@milkdown/kit/utils';

/** Puts the caret into an empty paragraph behind a block that ends at this place. */
function writeBehind(tr: Transaction, end: number): Transaction {
  const next = tr.doc.nodeAt(end);
  const isFree = next?.type.name === 'paragraph' && next.childCount === 0;
  if (!isFree) tr.insert(end, tr.doc.type.schema.node('paragraph'));
  return tr.setSelection(TextSelection.create(tr.doc, end + 1)).scrollIntoView();
}

/**
 * A letter is no order to delete: when a picture, a tag or the data at the top is selected, what is
 * typed goes behind it.
 */
export function stepBehindSelected(view: EditorView): void {
  const { selection, tr } = view.state;
  if (!(selection instanceof NodeSelection)) return;
  const { from, to, node } = selection;
  const inside = node.isLeaf ? null : Selection.findFrom(tr.doc.resolve(to), -1, true);
  if (node.isInline) view.dispatch(tr.setSelection(TextSelection.create(tr.doc, to)));
  else if (inside && inside.from > from) view.dispatch(tr.setSelection(inside));
  else view.dispatch(writeBehind(tr, to));
}

/**
 * Dictation and emoji panels press no key. Left to itself the page would put their text in the place of
 * a selected block, and misplace it where several paragraphs are selected.
 */
export function writeBesideSelected(view: EditorView, event: InputEvent): boolean {
  const { selection } = view.state;
  const isInOne = selection instanceof TextSelection && selection.$from.sameParent(selection.$to);
  if (isInOne || !event.data) return false;
  stepBehindSelected(view);
  if (event.inputType === 'insertCompositionText') return false;
  view.dispatch(view.state.tr.insertText(event.data).scrollIntoView());
  event.preventDefault();
  return true;
}

/** Data below other text would be a heading. So nothing comes above it, and no caret does. */
export const dataStaysOnTop = $prose(
  () =>
    new Plugin({
      appendTransaction: (_transactions, before, { doc, selection, tr }) => {
        const data = before.doc.firstChild;
        if (data?.type.name !== 'frontmatter') return null;
        if (doc.firstChild === data) {
          const isAbove = selection instanceof GapCursor && selection.from === 0;
          return isAbove ? tr.setSelection(NodeSelection.create(doc, 0)) : null;
        }
        const index = doc.children.indexOf(data);
        if (index < 0) return null;
        const place = doc.resolve(0).posAtIndex(index);
        return tr.delete(place, place + data.nodeSize).insert(0, data);
      },
    }),
);

export const isNewRule = (step: Step) =>
  step instanceof ReplaceStep &&
  step.slice.content.childCount === 1 &&
  step.slice.content.firstChild?.type.name === 'hr';

/**
 * Behind a new scene rule the author writes on; the kit would select the rule, or put the words before
 * those of the next paragraph.
 */
export const writeBehindNewRule = $prose(
  () =>
    new Plugin({
      appendTransaction: (transactions, _before, { selection, tr }) => {
        const made = transactions.find(
          (one) => one.steps.some(isNewRule) && !one.getMeta('history$'),
        );
        const isTyped = made?.getMeta(customInputRulesKey) !== undefined;
        if (!made || !(isTyped || selection instanceof NodeSelection)) return null;
        const at = made.steps.findIndex(isNewRule);
        let end = 0;
        made.steps[at]?.getMap().forEach((_from, _to, _start, to) => {
          end = made.mapping.slice(at + 1).map(to);
        });
        return writeBehind(tr, end);
      },
    }),
);

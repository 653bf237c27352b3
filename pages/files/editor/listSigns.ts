import { bulletListSchema, orderedListSchema } from '@milkdown/kit/preset/commonmark';
import { extendListItemSchemaForTask } from '@milkdown/kit/preset/gfm';
import { splitListItem } from '@milkdown/kit/prose/schema-list';
import { Plugin } from '@milkdown/kit/prose/state';
import type { EditorView } from '@milkdown/kit/prose/view';
import { type $NodeSchema, $prose, $remark } from '@milkdown/kit/utils';
import type { List, Nodes, Root } from 'mdast';

/** How the author writes the items of a list. */
interface ListSigns {
  /** One of `-`, `*` and `+`, or what stands behind a number; none in a new list. */
  readonly sign: string;
  /** Whether each number is one more than the last, or all are the same. */
  readonly counts: boolean;
}

function signsOf({ children }: List, source: string): ListSigns {
  const [first, second] = children.map(({ position }) => {
    const start = position?.start.offset ?? 0;
    return /^(\d*)(.)/.exec(source.slice(start, start + 12));
  });
  return { sign: first?.[2] ?? '', counts: !second || second[1] !== first?.[1] };
}

function noteSigns(node: Nodes, source: string): void {
  if (node.type === 'list') Object.assign(node, signsOf(node, source));
  if ('children' in node) for (const child of node.children) noteSigns(child, source);
}

const attrs = {
  sign: { default: '', validate: 'string' },
  counts: { default: true, validate: 'boolean' },
};

const withSigns = <Id extends string>(list: $NodeSchema<Id>, ordered: boolean) =>
  list.extendSchema((base) => (ctx) => {
    const schema = base(ctx);
    return {
      ...schema,
      attrs: { ...schema.attrs, ...attrs },
      parseMarkdown: {
        ...schema.parseMarkdown,
        runner: (state, { spread, start, sign, counts, children }, type) => {
          const order = ordered && { order: start ?? 1 };
          state.openNode(type, { spread: spread ?? ordered, sign, counts, ...order });
          state.next(children).closeNode();
        },
      },
    };
  });

/** Lists that know their author's signs, so that a new item can take them. */
export const listSigns = [
  // Between a new item and what it is above stands no blank line.
  extendListItemSchemaForTask.extendSchema((base) => (ctx) => {
    const schema = base(ctx);
    return {
      ...schema,
      attrs: { ...schema.attrs, spread: { default: false } },
      toDOM: ({ attrs: { checked } }) => {
        const box = { class: 'task-list-item', 'data-item-type': 'task', 'data-checked': checked };
        return ['li', checked === null ? {} : box, 0];
      },
    };
  }),
  $remark('listSigns', () => () => (tree: Root, file) => noteSigns(tree, String(file))),
  withSigns(bulletListSchema, false),
  withSigns(orderedListSchema, true),
];

/** What is put behind a task that is done is still to be done. */
export function beginTask({ state, dispatch }: EditorView): boolean {
  const { $from, $to } = state.selection;
  const item = $from.depth > 1 ? $from.node(-1) : undefined;
  const isBehind = $from.parentOffset > 0 && $to.pos === $from.end();
  if (!isBehind || item?.attrs.checked !== true) return false;
  return splitListItem(item.type, { ...item.attrs, checked: false })(state, dispatch);
}

/** A click on the box beside the words of a task. */
export const tickBoxes = $prose(
  () =>
    new Plugin({
      props: {
        handleDOMEvents: {
          mousedown(view, event) {
            const { target: item, clientX } = event;
            const words =
              item instanceof Element && item.matches('.task-list-item') && item.firstElementChild;
            if (!words || clientX >= words.getBoundingClientRect().left) return false;
            event.preventDefault();
            const place = view.state.doc.resolve(view.posAtDOM(item, 0));
            const { checked } = place.parent.attrs;
            view.dispatch(view.state.tr.setNodeAttribute(place.before(), 'checked', !checked));
            return true;
          },
        },
      },
    }),
);

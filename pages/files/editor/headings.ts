import { setBlockType } from '@milkdown/kit/prose/commands';
import { Plugin } from '@milkdown/kit/prose/state';
import { $prose, $shortcut } from '@milkdown/kit/utils';
import { isBeforeHeading, isLineBreak } from './lineBreaks';

/** Backspace takes all signs of a heading at once. */
export const takeHeadingSigns = $shortcut(() => ({
  Backspace: (state, dispatch) =>
    isBeforeHeading(state.selection) &&
    setBlockType(state.schema.node('paragraph').type)(state, dispatch),
}));

/**
 * A heading is one line: what stands behind it is a paragraph, on the page as in the text. It goes with its section,
 * for an empty one would not be seen on the page, only in the file.
 */
export const soundHeadings = $prose(
  () =>
    new Plugin({
      appendTransaction: (transactions, { selection: before }, { selection, doc, schema, tr }) => {
        if (!transactions.some(({ docChanged }) => docChanged)) return null;
        const { type } = schema.node('paragraph');
        const isSection = !before.$from.sameParent(before.$to);
        if (isSection && isBeforeHeading(selection) && selection.$from.parent.childCount === 0)
          tr.setNodeMarkup(selection.$from.before(), type);
        doc.descendants((block, place) => {
          const line = block.type.name === 'heading' ? block.children.findIndex(isLineBreak) : -1;
          if (line >= 0) {
            const end = tr.doc.resolve(tr.mapping.map(place + 1)).posAtIndex(line);
            tr.split(end + 1, 1, [{ type }]).delete(end, end + 1);
          }
          return !block.isTextblock;
        });
        return tr.docChanged ? tr : null;
      },
    }),
);

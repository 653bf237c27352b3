import { Plugin } from '@milkdown/kit/prose/state';
import { $prose } from '@milkdown/kit/utils';
import { isLineBreak } from './lineBreaks';

/** A heading goes with its section: an empty one would not be seen on the page, only in the file. */
export const headingGoesWithSection = $prose(
  () =>
    new Plugin({
      appendTransaction: (transactions, { selection }, { selection: { $from }, schema, tr }) => {
        const isSection = !selection.$from.sameParent(selection.$to);
        const isEmptied = $from.parent.type.name === 'heading' && $from.parent.childCount === 0;
        if (!isSection || !isEmptied || !transactions.some(({ docChanged }) => docChanged)) {
          return null;
        }
        return tr.setNodeMarkup($from.before(), schema.node('paragraph').type);
      },
    }),
);

/** A heading is one line. What stands behind it is a paragraph, on the page as in the text. */
export const headingIsOneLine = $prose(
  () =>
    new Plugin({
      appendTransaction: (transactions, _before, { doc, schema, tr }) => {
        if (!transactions.some(({ docChanged }) => docChanged)) return null;
        const { type } = schema.node('paragraph');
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

import { prosePluginsCtx, SchemaReady } from '@milkdown/kit/core';
import type { MilkdownPlugin } from '@milkdown/kit/ctx';
import { Plugin } from '@milkdown/kit/prose/state';
import { isTable } from './pastedCells';

const fillHeads = new Plugin({
  appendTransaction: (transactions, _before, { doc, schema, tr }) => {
    if (!transactions.some(({ docChanged }) => docChanged)) return null;
    doc.descendants((block, place) => {
      if (!isTable(block)) return !block.isTextblock;
      const [head, row] = block.children;
      if (head?.childCount === 0 && row) {
        const cells = row.children.map(({ attrs }) =>
          schema.node('table_header', attrs, schema.node('paragraph')),
        );
        tr.insert(tr.mapping.map(place + 2), cells);
      }
      return false;
    });
    return tr.docChanged ? tr : null;
  },
});

/**
 * What is deleted from above a table down into it may take all cells of its head along. With each letter the kit
 * would add an empty row to such a table, and undo would take back other words than those that were typed.
 */
export const filledHeads: MilkdownPlugin = (ctx) => async () => {
  await ctx.wait(SchemaReady);
  // Before the kit looks at the table itself.
  ctx.update(prosePluginsCtx, (plugins) => [fillHeads, ...plugins]);
};

import type { Nodes, Root } from 'mdast';

function widenTables(node: Nodes): void {
  if (node.type === 'table') {
    const { align } = node;
    const widest = Math.max(...node.children.map((row) => row.children.length));
    node.align = Array.from({ length: widest }, (_, column) => align?.[column] ?? null);
  } else if ('children' in node) node.children.forEach(widenTables);
}

/** A "|" among the words of a cell makes two of it. What no longer fits below the head stands there too. */
export const wholeRows = () => (tree: Root) => widenTables(tree);

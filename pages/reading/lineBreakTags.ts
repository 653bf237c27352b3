import type { Nodes, Parents, Root } from 'mdast';

const isLineBreak = (node?: Nodes) => node?.type === 'html' && /^<br\s*\/?>$/i.test(node.value);

export function breakLines(parent: Parents): void {
  const children = (parent.children as Nodes[]).map((child, i, all): Nodes => {
    if (isLineBreak(child)) return { type: 'break' };
    if (child.type === 'text' && isLineBreak(all[i - 1])) {
      return { ...child, value: child.value.replace(/^\n/, '') };
    }
    if ('children' in child) breakLines(child);
    return child;
  });
  parent.children = children as typeof parent.children;
}

/** In a table nothing else breaks a line. Elsewhere the line feed behind the tag is no second break. */
export const lineBreakTags = () => (tree: Root) => breakLines(tree);

import type { Root, RootContent } from 'mdast';

const isEmpty = (block: RootContent): boolean => 'children' in block && block.children.length === 0;

/** A list with one item, a quote or a heading that holds nothing. */
const isLone = (block: RootContent): boolean =>
  block.type === 'list'
    ? block.children.length === 1 && block.children.every(isEmpty)
    : (block.type === 'blockquote' || block.type === 'heading') && isEmpty(block);

/**
 * On a line of its own "1." numbers a part of the story, and "*" stands between two. Markdown would take them
 * for the beginning of a list in which nothing follows.
 */
export function keepLoneSigns(tree: Root, source: string): void {
  tree.children = tree.children.map((block) => {
    const { position } = block;
    if (!isLone(block)) return block;
    const value = source.slice(position?.start.offset, position?.end.offset).trim();
    return { type: 'paragraph', position, children: [{ type: 'text', value, position }] };
  });
}

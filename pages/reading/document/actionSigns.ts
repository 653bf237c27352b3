import type { Nodes, PhrasingContent, Root, Text } from 'mdast';

/** The signs at the beginning of a line, as its author wrote them. */
const SIGNS = /(?<=^|\n)([△▲][△▲ \t　]*)/;

/** It has no text on the page. */
const hiddenSign = (sign: string) =>
  ({
    type: 'actionSign',
    data: { hName: 'span', hProperties: { dataSign: sign } },
    children: [],
  }) as unknown as PhrasingContent;

const cutSigns = ({ value }: Text): PhrasingContent[] =>
  value
    .split(SIGNS)
    .map(
      (piece, at): PhrasingContent =>
        at % 2 === 1 ? hiddenSign(piece) : { type: 'text', value: piece },
    )
    .filter((node) => node.type !== 'text' || node.value);

function hideSigns(node: Nodes): void {
  if (node.type === 'paragraph') {
    node.children = node.children.flatMap((child) =>
      child.type === 'text' ? cutSigns(child) : [child],
    );
  } else if ('children' in node) node.children.forEach(hideSigns);
}

/** The page of a script sets what happens apart, and needs no signs for it. */
export const hideActionSigns = () => (tree: Root) =>
  tree.children.filter(({ type }) => type === 'blockquote').forEach(hideSigns);

/** Puts the signs back into a copy of the page. */
export function showActionSigns(page: ParentNode): void {
  for (const sign of page.querySelectorAll('[data-sign]')) {
    sign.replaceWith(sign.getAttribute('data-sign') ?? '');
  }
}

/** What is selected from the first letter of a line on has its sign with it. */
export function withFirstSign(selected: Range): Range {
  const range = selected.cloneRange();
  const before = range.startOffset === 0 && range.startContainer.previousSibling;
  if (before instanceof Element && before.matches('[data-sign]')) range.setStartBefore(before);
  return range;
}

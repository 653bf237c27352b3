import { Fragment, type Node } from '@milkdown/kit/prose/model';
import { isBareAddress } from './meaning';

/** The addresses that stand in the text themselves, and are links only because they are addresses. */
function bareAddresses(blocks: readonly Node[]): ReadonlySet<string> {
  const [bare, named] = [new Set<string>(), new Set<string>()];
  for (const block of blocks) {
    block.descendants((node) => {
      const address = node.marks.find(({ type }) => type.name === 'link')?.attrs.href;
      if (address === undefined) return;
      (isBareAddress(address, node.text) ? bare : named).add(address);
    });
  }
  for (const address of named) bare.delete(address);
  return bare;
}

function withoutLinks(node: Node, addresses: ReadonlySet<string>): Node {
  if (node.isLeaf) {
    return node.mark(node.marks.filter(({ attrs }) => !addresses.has(attrs.href)));
  }
  const children = node.children.map((child) => withoutLinks(child, addresses));
  return node.copy(Fragment.from(children));
}

/**
 * Who types into a bare address means another address, not other words for the old one: the blocks
 * without these links, should there be any.
 */
export function withPlainAddresses(before: readonly Node[], after: readonly Node[]) {
  const addresses = bareAddresses(before);
  if (addresses.size === 0) return undefined;
  const plain = (blocks: readonly Node[]) => blocks.map((block) => withoutLinks(block, addresses));
  return { before: plain(before), after: plain(after) };
}

import type { Nodes, Parents, PhrasingContent, Root, Text } from 'mdast';
import { type FileAliases, findFirstAlias, projectFileHref } from '../../reading/fileLinks';
import { findImagePaths } from './imagePaths';

/** Their text never becomes a link. */
const NOT_LINKED: ReadonlySet<string> = new Set([
  'definition',
  'image',
  'imageReference',
  'link',
  'linkReference',
]);

const isParent = (node: Nodes): node is Parents => 'children' in node;
const asText = (value: string): Text => ({ type: 'text', value });

/** Replaces every text of the tree by what `change` makes of it. */
function changeTexts(node: Parents, change: (text: string) => PhrasingContent[]): void {
  const children = (node.children as Nodes[]).flatMap((child): Nodes[] => {
    if (child.type === 'text') return change(child.value);
    if (isParent(child) && !NOT_LINKED.has(child.type)) changeTexts(child, change);
    return [child];
  });
  node.children = children as typeof node.children;
}

function linkProjectFileAliases(text: string, aliases: FileAliases): PhrasingContent[] {
  const pieces: PhrasingContent[] = [];
  let end = 0;
  for (let alias = findFirstAlias(text, 0, aliases); alias; ) {
    if (alias.index > end) pieces.push(asText(text.slice(end, alias.index)));
    const { path } = alias.entry;
    const children = [asText(alias.label)];
    pieces.push({ type: 'link', url: projectFileHref(path), title: path, children });
    end = alias.index + alias.label.length;
    alias = findFirstAlias(text, end, aliases);
  }
  if (end < text.length) pieces.push(asText(text.slice(end)));
  return pieces;
}

/** Turns names of project files into links that open them. */
export const linkFileAliasesPlugin = (aliases: FileAliases) => () => (tree: Root) => {
  if (aliases.byLabel.size > 0) {
    changeTexts(tree, (text) => linkProjectFileAliases(text, aliases));
  }
};

const isImageCode = (node: Nodes) =>
  node.type === 'inlineCode' && findImagePaths(node.value)[0]?.path === node.value;

function withoutImagePaths(text: string): PhrasingContent[] {
  let end = 0;
  let kept = '';
  for (const { index, path } of findImagePaths(text)) {
    kept += text.slice(end, index);
    end = index + path.length;
  }
  kept += text.slice(end);
  return kept ? [asText(kept)] : [];
}

const MAY_EMPTY: ReadonlySet<string> = new Set([
  'paragraph',
  'listItem',
  'list',
  'strong',
  'emphasis',
]);

/** Nothing is left of a line or a list that only named pictures. */
function dropEmptied(node: Parents): void {
  const isLeft = (child: Nodes) => {
    if (isParent(child)) dropEmptied(child);
    if (!MAY_EMPTY.has(child.type) || !isParent(child)) return true;
    return child.children.some((inner) => inner.type !== 'text' || inner.value.trim() !== '');
  };
  node.children = (node.children as Nodes[]).filter(isLeft) as typeof node.children;
}

function dropImages(node: Parents): void {
  const isImage = (child: Nodes) =>
    child.type === 'image' || child.type === 'imageReference' || isImageCode(child);
  node.children = (node.children as Nodes[]).filter((child) => {
    if (isParent(child)) dropImages(child);
    return !isImage(child);
  }) as typeof node.children;
}

/** Takes pictures and their paths out of a finished reply: they stand in a row below it. */
export const removeImagesPlugin = () => (tree: Root) => {
  dropImages(tree);
  changeTexts(tree, withoutImagePaths);
  dropEmptied(tree);
};

import type { Link, Nodes, Parents, PhrasingContent, Root, Text } from 'mdast';
import type { ProjectFileEntry } from '../../../shared/records/file';
import {
  type FileAliases,
  fileOfLabel,
  findFirstAlias,
  projectFileHref,
} from '../../reading/fileLinks';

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

const linkTo = ({ path }: ProjectFileEntry, children: Link['children']): Link => ({
  type: 'link',
  url: projectFileHref(path),
  title: path,
  children,
});

function linkProjectFileAliases(text: string, aliases: FileAliases): PhrasingContent[] {
  const pieces: PhrasingContent[] = [];
  let end = 0;
  for (let alias = findFirstAlias(text, 0, aliases); alias; ) {
    if (alias.index > end) pieces.push(asText(text.slice(end, alias.index)));
    pieces.push(linkTo(alias.entry, [asText(alias.label)]));
    end = alias.index + alias.label.length;
    alias = findFirstAlias(text, end, aliases);
  }
  if (end < text.length) pieces.push(asText(text.slice(end)));
  return pieces;
}

function linkFiles(node: Parents, aliases: FileAliases): void {
  const children = (node.children as Nodes[]).flatMap((child): Nodes[] => {
    if (child.type === 'text') return linkProjectFileAliases(child.value, aliases);
    const entry = child.type === 'inlineCode' && fileOfLabel(aliases, child.value);
    if (entry) return [linkTo(entry, [child])];
    if (isParent(child) && !NOT_LINKED.has(child.type)) linkFiles(child, aliases);
    return [child];
  });
  node.children = children as typeof node.children;
}

/** Turns names of project files into links that open them. */
export const linkFileAliasesPlugin = (aliases: FileAliases) => () => (tree: Root) => {
  if (aliases.byLabel.size > 0) linkFiles(tree, aliases);
};

const MAY_EMPTY: ReadonlySet<string> = new Set([
  'paragraph',
  'listItem',
  'list',
  'strong',
  'emphasis',
]);

/** Nothing is left of a line or a list that only held pictures. */
function dropEmptied(node: Parents): void {
  const isLeft = (child: Nodes) => {
    if (isParent(child)) dropEmptied(child);
    if (!MAY_EMPTY.has(child.type) || !isParent(child)) return true;
    return child.children.some((inner) => inner.type !== 'text' || inner.value.trim() !== '');
  };
  node.children = (node.children as Nodes[]).filter(isLeft) as typeof node.children;
}

function dropImages(node: Parents): void {
  const isImage = ({ type }: Nodes) => type === 'image' || type === 'imageReference';
  node.children = (node.children as Nodes[]).filter((child) => {
    if (isParent(child)) dropImages(child);
    return !isImage(child);
  }) as typeof node.children;
}

/**
 * Takes the pictures out of a finished reply: they stand in a row below it. A path in a sentence is a
 * part of that.
 */
export const removeImagesPlugin = () => (tree: Root) => {
  dropImages(tree);
  dropEmptied(tree);
};

import type { InlineCode, Link, Nodes, Parents, PhrasingContent, Root, Text } from 'mdast';
import type { ProjectFileEntry } from '../../../shared/records/file';
import {
  type FileAliases,
  fileOfLabel,
  findFirstAlias,
  projectFileHref,
  resolveProjectFileLink,
  resolveProjectLink,
} from '../../reading/fileLinks';
import { MARKDOWN_IMAGE } from './imagePaths';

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

/** Replaces every text of the tree by what `change` makes of it, and its code likewise. */
function changeTexts(
  node: Parents,
  change: (text: string) => PhrasingContent[],
  changeCode: (code: InlineCode) => PhrasingContent = (code) => code,
): void {
  const children = (node.children as Nodes[]).flatMap((child): Nodes[] => {
    if (child.type === 'text') return change(child.value);
    if (child.type === 'inlineCode') return [changeCode(child)];
    if (isParent(child) && !NOT_LINKED.has(child.type)) changeTexts(child, change, changeCode);
    return [child];
  });
  node.children = children as typeof node.children;
}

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

/** In Markdown no address holds a blank, but the names of chapters do: such a link is still text. */
const WRITTEN_LINK = /\[([^[\]]+)\]\(([^()\n]+)\)/g;

function linkFiles(text: string, aliases: FileAliases): PhrasingContent[] {
  const pieces: PhrasingContent[] = [];
  let end = 0;
  for (const { 0: whole, 1: label = '', 2: target = '', index } of text.matchAll(WRITTEN_LINK)) {
    const entry = resolveProjectLink(aliases, target);
    // The file may have another name by now: its link stays one.
    if (!entry && !resolveProjectFileLink('', target)) continue;
    const children = [asText(label)];
    pieces.push(...linkProjectFileAliases(text.slice(end, index), aliases));
    pieces.push(entry ? linkTo(entry, children) : { type: 'link', url: target, children });
    end = index + whole.length;
  }
  return [...pieces, ...linkProjectFileAliases(text.slice(end), aliases)];
}

/** Turns names of project files into links that open them. */
export const linkFileAliasesPlugin = (aliases: FileAliases) => () => (tree: Root) => {
  if (aliases.byLabel.size === 0) return;
  const linkCode = (code: InlineCode) => {
    const entry = fileOfLabel(aliases, code.value);
    return entry ? linkTo(entry, [code]) : code;
  };
  changeTexts(tree, (text) => linkFiles(text, aliases), linkCode);
};

/** What still looks like a picture has a blank in its path. */
function withoutImages(written: string): PhrasingContent[] {
  const text = written.replace(MARKDOWN_IMAGE, '');
  return text ? [asText(text)] : [];
}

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
  changeTexts(tree, withoutImages);
  dropEmptied(tree);
};

import {
  InitReady,
  parserCtx,
  remarkPluginsCtx,
  schemaCtx,
  serializerCtx,
} from '@milkdown/kit/core';
import type { MilkdownPlugin } from '@milkdown/kit/ctx';
import type { Node } from '@milkdown/kit/prose/model';
import type { Nodes, Root, RootContent } from 'mdast';

/** Where a block stands in the text that it was read from. */
export interface Span {
  readonly from: number;
  readonly to: number;
  /** Of a list the places of all that stands in its items, one behind the other. */
  readonly rows?: readonly Span[];
}

export interface Places {
  readonly spans: readonly Span[];
  /** What links refer to, and notes that nobody sees. No block shows them. */
  readonly definitions: readonly Span[];
}

/** The editor's own reading and writing. Neither remembers how the author had written a thing. */
export interface MarkdownKit {
  read(text: string): readonly Node[];
  /** Of the text that was read last, a span for each block. */
  places(): Places;
  write(blocks: readonly Node[]): string;
}

/** A block begins with its line: the blanks before it are the author's indent. */
function spanIn(text: string, node: RootContent): Span {
  const { position } = node;
  const from = position?.start.offset ?? 0;
  let line = from;
  while (text[line - 1] === ' ' || text[line - 1] === '\t') line -= 1;
  const isIndent = line === 0 || text[line - 1] === '\n';
  const to = position?.end.offset ?? 0;
  return { from: isIndent ? line : from, to, ...(node.type === 'list' && { rows: rowsIn(node) }) };
}

function rowsIn(node: Nodes): readonly Span[] {
  const children: readonly Nodes[] = 'children' in node ? node.children : [];
  const to = node.position?.end.offset ?? 0;
  if (node.type !== 'list' && node.type !== 'listItem') {
    // The place of a paragraph may begin with the box of its item.
    const [words = node] = node.type === 'paragraph' ? children : [];
    return [{ from: words.position?.start.offset ?? 0, to }];
  }
  return children.length > 0 ? children.flatMap(rowsIn) : [{ from: to, to }];
}

export function markdownKit(): MarkdownKit & { readonly plugin: MilkdownPlugin } {
  let places: Places = { spans: [], definitions: [] };
  let read: MarkdownKit['read'] = () => [];
  let write: MarkdownKit['write'] = () => '';
  // A block never changes: an edit puts another in its place. Some are as long as a chapter.
  const written = new WeakMap<Node, string>();

  const notePlaces = () => (tree: Root, file: unknown) => {
    const isDefinition = ({ type }: RootContent) => type === 'definition';
    const text = String(file);
    const span = (node: RootContent) => spanIn(text, node);
    places = {
      spans: tree.children.filter((node) => !isDefinition(node)).map(span),
      definitions: tree.children.filter(isDefinition).map(span),
    };
  };

  return {
    plugin: (ctx) => async () => {
      await ctx.wait(InitReady);
      // Before all others: they replace blocks by some that have no place in the text.
      const first = { plugin: notePlaces, options: {} };
      ctx.update(remarkPluginsCtx, (plugins) => [first, ...plugins]);
      read = (text) => ctx.get(parserCtx)(text).children;
      write = (blocks) => {
        const doc = ctx.get(schemaCtx).topNodeType.create(null, blocks);
        return ctx.get(serializerCtx)(doc).replace(/\n$/, '');
      };
    },
    read: (text) => read(text),
    places: () => places,
    write(blocks) {
      const [block, ...others] = blocks;
      if (!block || others.length > 0) return write(blocks);
      const text = written.get(block) ?? write(blocks);
      written.set(block, text);
      return text;
    },
  };
}

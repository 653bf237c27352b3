import { imageBlockSchema } from '@milkdown/kit/component/image-block';
import type { MilkdownPlugin } from '@milkdown/kit/ctx';
import { imageSchema, linkSchema, paragraphSchema } from '@milkdown/kit/preset/commonmark';
import type { TagParseRule } from '@milkdown/kit/prose/model';
import { $nodeSchema, $remark } from '@milkdown/kit/utils';
import type { Nodes, Root } from 'mdast';
import remarkCjkFriendly from 'remark-cjk-friendly/parseOnly';
import remarkFrontmatter from 'remark-frontmatter';
import type { Processor } from 'unified';
import { hasFrontMatter } from '../../../lib/frontMatter';
import { rawTextOf } from '../../../shared/jsonValues';
import { indentedParagraphs } from '../../reading/document/indentedParagraphs';
import { keepLoneSigns } from '../../reading/document/loneSigns';
import { breakLines } from '../../reading/lineBreakTags';
import { authorsMarkdown } from '../../reading/syntax/authorsMarkdown';
import { lineBreakSchema, paragraphsIn } from './lineBreaks';
import { listSigns } from './listSigns';

/** The data at the top of a document. It is selected and deleted as a whole, never typed into. */
const frontmatterSchema = $nodeSchema('frontmatter', () => ({
  group: 'block',
  atom: true,
  selectable: true,
  attrs: { value: { default: '', validate: 'string' } },
  leafText: (node) => `---\n${node.attrs.value}\n---\n`,
  parseDOM: [
    {
      tag: 'pre[data-type="frontmatter"]',
      preserveWhitespace: 'full',
      getAttrs: (element) => ({ value: element.textContent }),
    },
  ],
  toDOM: (node) => ['pre', { 'data-type': 'frontmatter' }, ['code', node.attrs.value]],
  parseMarkdown: {
    match: ({ type }) => type === 'yaml',
    runner: (state, node, type) => {
      state.addNode(type, { value: rawTextOf(node.value) });
    },
  },
  toMarkdown: {
    match: ({ type }) => type.name === 'frontmatter',
    runner: (state, node) => {
      state.addNode('yaml', undefined, node.attrs.value);
    },
  },
}));

/**
 * The plugin alone takes every rule at the top for the beginning of data, and reads no list and no quote
 * behind one that is none.
 */
function frontmatter(this: Processor): void {
  remarkFrontmatter.call(this, 'yaml');
  const syntax = this.data().micromarkExtensions?.at(-1);
  const { parser } = this;
  if (!syntax || !parser) return;
  const { flow } = syntax;
  this.parser = (text, file) => {
    syntax.flow = hasFrontMatter(text) ? flow : {};
    return parser(text, file);
  };
}

/** The kit writes an empty paragraph as a tag, which has no place in a manuscript. */
const emptyParagraphSchema = paragraphSchema.extendSchema((base) => (ctx) => {
  const schema = base(ctx);
  return {
    ...schema,
    toMarkdown: {
      ...schema.toMarkdown,
      runner: (state, node) => {
        for (const paragraph of paragraphsIn(node)) {
          if (paragraph.childCount > 0) schema.toMarkdown.runner(state, paragraph);
          else state.openNode('paragraph').addNode('text', undefined, '').closeNode();
        }
      },
    },
  };
});

/** What a copied element says of itself, where the kit would leave it out or take something else. */
const withAttribute = (name: string, rules: readonly TagParseRule[] = []): TagParseRule[] =>
  rules.map((rule) => ({
    ...rule,
    getAttrs: (element) => ({
      ...rule.getAttrs?.(element),
      [name]: element.getAttribute(name) ?? '',
    }),
  }));

/** A copied picture without a title would get its description for one. */
const titledImageSchema = imageSchema.extendSchema((base) => (ctx) => {
  const schema = base(ctx);
  return { ...schema, parseDOM: withAttribute('title', schema.parseDOM) };
});

/** The kit keeps a picture's size where its description stands. Here the description stays. */
const describedImageSchema = imageBlockSchema.extendSchema((base) => (ctx) => {
  const schema = base(ctx);
  return {
    ...schema,
    attrs: { ...schema.attrs, description: { default: '', validate: 'string' } },
    parseDOM: withAttribute('description', schema.parseDOM),
    parseMarkdown: {
      ...schema.parseMarkdown,
      runner: (state, node, type) => {
        const [src, caption, description] = [node.url, node.title, node.alt].map(rawTextOf);
        state.addNode(type, { src, caption, description });
      },
    },
    toMarkdown: {
      ...schema.toMarkdown,
      runner: (state, node) => {
        const { src: url, caption: title, description: alt } = node.attrs;
        state.openNode('paragraph').addNode('image', undefined, undefined, { url, title, alt });
        state.closeNode();
      },
    },
  };
});

/** What is written behind a link is the sentence around it. */
const closedLinkSchema = linkSchema.extendSchema((base) => (ctx) => ({
  ...base(ctx),
  inclusive: false,
}));

/**
 * Code in a line may be written over two. It is shown in one, and a line break in it would be typed away. In a
 * cell a tag is the line break that its author has made there.
 */
function settleLines(node: Nodes): void {
  if (node.type === 'inlineCode') node.value = node.value.replaceAll('\n', ' ');
  if (node.type === 'tableCell') breakLines(node);
  if ('children' in node) node.children.forEach(settleLines);
}

/** What documents of Chinese authors hold beyond the kit's own Markdown. */
export const markdownSchema: readonly (MilkdownPlugin | MilkdownPlugin[])[] = [
  // Only for reading: its way of writing loses the ticks of task lists.
  $remark('cjkFriendly', () => remarkCjkFriendly),
  $remark('indentedParagraphs', () => indentedParagraphs),
  $remark('authorsMarkdown', () => authorsMarkdown),
  $remark('loneSigns', () => () => (tree: Root, file) => keepLoneSigns(tree, String(file))),
  $remark('settleLines', () => () => settleLines),
  $remark('frontmatter', () => frontmatter),
  frontmatterSchema,
  emptyParagraphSchema,
  lineBreakSchema,
  titledImageSchema,
  describedImageSchema,
  closedLinkSchema,
  ...listSigns,
];

import type { Element } from 'hast';
import { memo } from 'react';
import ReactMarkdown, { defaultUrlTransform } from 'react-markdown';
import remarkCjkFriendly from 'remark-cjk-friendly';
import remarkGfm from 'remark-gfm';
import { pictureAddress } from './document/addresses';
import { isFileAddress } from './fileLinks';
import { latinApostrophes } from './latinApostrophes';
import { lineBreakTags } from './lineBreakTags';
import type { MarkdownTextProps, Plugins } from './MarkdownText';
import { authorsMarkdown } from './syntax/authorsMarkdown';
import { wholeRows } from './wholeRows';

/** "10~20 元，30~40 元" is no text to strike through. */
const basePlugins: Plugins = [
  [remarkGfm, { singleTilde: false }],
  remarkCjkFriendly,
  authorsMarkdown,
  lineBreakTags,
  wholeRows,
];
const noPlugins: Plugins = [];
const rehypePlugins: Plugins = [() => latinApostrophes];

function urlTransform(url: string, attribute: string): string {
  const address = attribute === 'src' ? pictureAddress(url) : url;
  return isFileAddress(address) ? address : defaultUrlTransform(address);
}

/** Where lines keep their own breaks, a line feed behind this one would be an empty line. */
const lineBreak = (): Element => ({
  type: 'element',
  tagName: 'br',
  properties: {},
  children: [],
});

const rehypeOptions = {
  footnoteLabel: '脚注',
  footnoteBackLabel: '回到正文',
  handlers: { break: lineBreak },
};

/** Raw HTML stays text, but for line breaks. */
export const Markdown = memo(function Markdown({
  text,
  plugins = noPlugins,
  components,
}: MarkdownTextProps) {
  return (
    <ReactMarkdown
      remarkPlugins={plugins.length > 0 ? [...basePlugins, ...plugins] : basePlugins}
      rehypePlugins={rehypePlugins}
      remarkRehypeOptions={rehypeOptions}
      components={components}
      urlTransform={urlTransform}
    >
      {text}
    </ReactMarkdown>
  );
});

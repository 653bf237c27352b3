import { memo } from 'react';
import Markdown, { type Components, defaultUrlTransform, type Options } from 'react-markdown';
import remarkCjkFriendly from 'remark-cjk-friendly';
import remarkGfm from 'remark-gfm';
import { isFileAddress } from './fileLinks';

type Plugins = NonNullable<Options['remarkPlugins']>;

/** "10~20 元，30~40 元" is no text to strike through. */
const basePlugins: Plugins = [[remarkGfm, { singleTilde: false }], remarkCjkFriendly];
const noPlugins: Plugins = [];

const urlTransform = (url: string) => (isFileAddress(url) ? url : defaultUrlTransform(url));

/** Markdown as the agent writes it. Raw HTML stays text. */
export const MarkdownText = memo(function MarkdownText({
  text,
  plugins = noPlugins,
  components,
}: {
  readonly text: string;
  readonly plugins?: Plugins;
  readonly components?: Components;
}) {
  return (
    <Markdown
      remarkPlugins={plugins.length > 0 ? [...basePlugins, ...plugins] : basePlugins}
      components={components}
      urlTransform={urlTransform}
    >
      {text}
    </Markdown>
  );
});

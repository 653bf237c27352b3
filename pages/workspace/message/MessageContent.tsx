import { memo, type ReactNode, use, useMemo } from 'react';
import type { Components } from 'react-markdown';
import { classes } from '../../kit/classes';
import { resolveProjectFileLink, resolveProjectLink } from '../../reading/fileLinks';
import { type FileLinks, FileLinksContext } from '../../reading/fileLinksContext';
import { MarkdownText } from '../../reading/MarkdownText';
import style from './MessageContent.module.css';
import { linkFileAliasesPlugin, removeImagesPlugin } from './markdownPlugins';
import { splitStreamingMarkdown } from './streamingBlocks';

function Table({ children }: { readonly children?: ReactNode }) {
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: a wide table is scrolled by keys.
    <section className={style.table} aria-label="表格，可横向滚动" tabIndex={0}>
      <table>{children}</table>
    </section>
  );
}

function FileLink({
  href = '',
  links,
  children,
}: {
  readonly href?: string;
  readonly links: FileLinks | null;
  readonly children?: ReactNode;
}) {
  const path =
    links && (resolveProjectLink(links.aliases, href)?.path ?? resolveProjectFileLink('', href));
  if (links && path) {
    return (
      <button
        type="button"
        className={style.fileLink}
        title={`打开 ${path}`}
        onClick={() => links.openFile(path)}
      >
        {children}
      </button>
    );
  }
  return (
    <a href={href} target="_blank" rel="noreferrer">
      {children}
    </a>
  );
}

/** The elements of a text that is still coming in: nothing in it can be opened yet. */
const streamingComponents: Components = { table: Table, img: () => null };

const StreamingContent = memo(function StreamingContent({ text }: { readonly text: string }) {
  const { completed, active } = splitStreamingMarkdown(text);
  return (
    <>
      {completed.map((block, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: blocks are only ever added at the end.
        <div className={style.block} key={index}>
          <MarkdownText text={block} components={streamingComponents} />
        </div>
      ))}
      {active && <p className={style.active}>{active}</p>}
    </>
  );
});

function FinishedContent({ text }: { readonly text: string }) {
  const links = use(FileLinksContext);
  const [plugins, components] = useMemo(() => {
    const rules: Components = {
      table: Table,
      a: ({ href, children }) => (
        <FileLink href={href} links={links}>
          {children}
        </FileLink>
      ),
    };
    const linkAliases = links ? [linkFileAliasesPlugin(links.aliases)] : [];
    return [[removeImagesPlugin, ...linkAliases], rules] as const;
  }, [links]);
  return <MarkdownText text={text} plugins={plugins as never} components={components} />;
}

export interface MessageContentProps {
  readonly text: string;
  /** The text is still growing: what is complete stands, the rest is typed out. */
  readonly isStreaming?: boolean;
  readonly className?: string;
}

/** A text of the agent, with the files that it names within reach. */
export const MessageContent = memo(function MessageContent({
  text,
  isStreaming = false,
  className,
}: MessageContentProps) {
  return (
    <div className={classes('msg-text', style.content, className)}>
      {isStreaming ? <StreamingContent text={text} /> : <FinishedContent text={text} />}
    </div>
  );
});

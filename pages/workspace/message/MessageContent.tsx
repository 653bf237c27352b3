import { type ComponentProps, memo, use, useMemo } from 'react';
import type { Components } from 'react-markdown';
import { classes } from '../../kit/classes';
import { FileLink } from '../../reading/FileLink';
import { isWebAddress, resolveProjectFileLink, resolveProjectLink } from '../../reading/fileLinks';
import { FileLinksContext } from '../../reading/fileLinksContext';
import { showLinkedPlace } from '../../reading/linkedPlace';
import { MarkdownText } from '../../reading/MarkdownText';
import { rowClass } from '../../reading/rowClass';
import { wideTables } from '../../reading/WideTable';
import style from './MessageContent.module.css';
import { linkFileAliasesPlugin, removeImagesPlugin } from './markdownPlugins';
import { splitStreamingMarkdown } from './streamingBlocks';

/** How the renderer names the places of footnotes. */
const FOOTNOTE = '#user-content-fn';

/** Opens a file of the project or a page of the web. What leads nowhere is plain text. */
function ReplyLink({ href = '', id, children }: ComponentProps<'a'>) {
  const links = use(FileLinksContext);
  const path =
    links && (resolveProjectLink(links.aliases, href)?.path ?? resolveProjectFileLink('', href));
  if (links && path) {
    return (
      <FileLink
        className={style.fileLink}
        title={`打开 ${path}`}
        path={path}
        onOpen={links.openFile}
      >
        {children}
      </FileLink>
    );
  }
  if (href.startsWith(FOOTNOTE)) {
    return (
      <a
        href={href}
        id={id}
        onClick={(event) => {
          event.preventDefault();
          showLinkedPlace(event.currentTarget.closest('.msg-text'), href);
        }}
      >
        {children}
      </a>
    );
  }
  if (!isWebAddress(href)) return children;
  return (
    <a href={href} target="_blank" rel="noreferrer">
      {children}
    </a>
  );
}

const components: Components = { ...wideTables, a: ReplyLink };
/** Pictures stand below the reply once it has come to its end. */
const streamingComponents: Components = { ...components, img: () => null };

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
  const plugins = useMemo(
    () => [removeImagesPlugin, ...(links ? [linkFileAliasesPlugin(links.aliases)] : [])],
    [links],
  );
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
    <div className={classes('msg-text', rowClass(text), style.content, className)}>
      {isStreaming ? <StreamingContent text={text} /> : <FinishedContent text={text} />}
    </div>
  );
});

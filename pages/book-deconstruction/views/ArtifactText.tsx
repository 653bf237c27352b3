import { useEffect, useMemo, useState } from 'react';
import { baseName } from '../../../shared/paths';
import { bridge } from '../../bridge/bridge';
import { markdownTitle, stripFirstHeading } from '../../reading/document/documentText';
import { readingPlugins } from '../../reading/document/readingPlugins';
import { MarkdownText } from '../../reading/MarkdownText';
import { textLinks } from '../../reading/textLinks';
import { errorText } from '../../stores/errorText';
import { type ArtifactFile, splitArtifactHeader } from '../model/artifacts';
import style from './reader.module.css';

interface Answer {
  readonly text?: string;
  readonly error?: string;
}

function useText(bookId: string, { path, content }: ArtifactFile): Answer {
  const [read, setRead] = useState<Answer & { readonly path?: string }>({});
  useEffect(() => {
    if (content !== undefined) return;
    let isMeant = true;
    bridge.readBookArtifact(bookId, path).then(
      (text) => isMeant && setRead({ path, text }),
      (error) => isMeant && setRead({ path, error: errorText(error, '读取失败，请稍后重试') }),
    );
    return () => {
      isMeant = false;
    };
  }, [bookId, path, content]);
  if (content !== undefined) return { text: content };
  return read.path === path ? read : {};
}

/** One file of results, set to be read. Its links lead to the files beside it. */
export function ArtifactText({
  bookId,
  file,
  onOpen,
}: {
  readonly bookId: string;
  readonly file: ArtifactFile;
  readonly onOpen: (path: string) => void;
}) {
  const { path } = file;
  const { text, error } = useText(bookId, file);
  const components = useMemo(() => textLinks(path, onOpen, style.link), [path, onOpen]);
  if (error) return <p className="notice notice-danger">{error}</p>;
  if (text === undefined) return null;
  const isMarkdown = /\.(md|markdown)$/i.test(path);
  const { pairs, body } = isMarkdown ? splitArtifactHeader(text) : { pairs: [], body: text };
  const title = (isMarkdown && markdownTitle(body)) || baseName(path).replace(/\.[^.]+$/, '');
  return (
    <article className="prose">
      <header className="prose-head">
        <p>{path}</p>
        <h1>{title}</h1>
        {pairs.length > 0 && (
          <p className={style.pairs}>
            {pairs.map(([key, value]) => (
              <span key={key} className="tag">
                <i>{key}</i>
                {value}
              </span>
            ))}
          </p>
        )}
      </header>
      {isMarkdown ? (
        <MarkdownText
          text={stripFirstHeading(body)}
          plugins={readingPlugins}
          components={components}
        />
      ) : (
        <pre>{body}</pre>
      )}
    </article>
  );
}

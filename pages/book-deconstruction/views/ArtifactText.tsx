import { useMemo } from 'react';
import { baseName } from '../../../shared/paths';
import { bridge } from '../../bridge/bridge';
import { markdownTitle, stripFirstHeading } from '../../reading/document/documentText';
import { readingPlugins } from '../../reading/document/readingPlugins';
import { MarkdownText } from '../../reading/MarkdownText';
import { textLinks } from '../../reading/textLinks';
import { errorText } from '../../stores/errorText';
import { useReading } from '../../stores/useReading';
import { type ArtifactFile, splitArtifactHeader } from '../model/artifacts';
import style from './reader.module.css';

/** One file of results, set to be read. Its links lead to the files beside it. */
export function ArtifactText({
  bookId,
  file: { path, content },
  onOpen,
}: {
  readonly bookId: string;
  readonly file: ArtifactFile;
  readonly onOpen: (path: string) => void;
}) {
  const {
    value: text = content,
    phase,
    reason,
  } = useReading(
    () => bridge.readBookArtifact(bookId, path),
    content === undefined ? `${bookId}/${path}` : null,
  );
  const components = useMemo(() => textLinks(path, onOpen, style.link), [path, onOpen]);
  if (phase === 'error') {
    return <p className="notice notice-danger">{errorText(reason, '读取失败，请稍后重试')}</p>;
  }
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

import type { Components } from 'react-markdown';
import { isWebAddress, resolveProjectFileLink } from '../../reading/fileLinks';
import { MarkdownText } from '../../reading/MarkdownText';
import { openProjectFile } from '../../stores/openProjectFile';
import style from './MarkdownBlock.module.css';

/** What leads neither to a document of the work nor to the web is plain text. */
const Link: Components['a'] = ({ href = '', children }) => {
  const path = resolveProjectFileLink('', href);
  if (path) {
    return (
      <button type="button" className={style.link} onClick={() => openProjectFile(path)}>
        {children}
      </button>
    );
  }
  if (!isWebAddress(href)) return children;
  return (
    <a href={href} target="_blank" rel="noreferrer">
      {children}
    </a>
  );
};

const components: Components = { a: Link, img: () => null };

/** A text of the archive, as the documents or the agent wrote it. */
export function MarkdownBlock({ text }: { readonly text: string }) {
  return (
    <div className={style.block}>
      {/* Where the agent gave a number, the archive has one. */}
      <MarkdownText text={String(text)} components={components} />
    </div>
  );
}

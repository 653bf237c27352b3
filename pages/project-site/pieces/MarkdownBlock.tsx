import { MarkdownText } from '../../reading/MarkdownText';
import { textLinks } from '../../reading/textLinks';
import { openProjectFile } from '../../stores/openProjectFile';
import style from './MarkdownBlock.module.css';

const components = textLinks('', (path) => openProjectFile(path), style.link);

/** A text of the archive, as the documents or the agent wrote it. */
export function MarkdownBlock({ text }: { readonly text: string }) {
  return (
    <div className={style.block}>
      {/* Where the agent gave a number, the archive has one. */}
      <MarkdownText text={String(text)} components={components} />
    </div>
  );
}

import { grouped } from '../../../shared/numbers';
import { bridge } from '../../bridge/bridge';
import { Button } from '../../kit/Button';
import { Dialog } from '../../kit/Dialog';
import { useReading } from '../../stores/useReading';
import { libraryNameOf } from '../model/books';
import { CHAPTER_INDEX, readChapterIndex } from '../model/chapterIndex';
import type { ReferenceBook } from '../model/records';
import style from './dialogs.module.css';

/** Where the chapters of a book begin, for an author who is to judge it. */
export function ChaptersDialog({
  book,
  onClose,
}: {
  readonly book: ReferenceBook;
  readonly onClose: () => void;
}) {
  const name = libraryNameOf(book);
  const { value, phase } = useReading(
    async () => readChapterIndex(await bridge.readBookArtifact(name, CHAPTER_INDEX)),
    name,
  );
  const chapters = phase === 'error' ? [] : value;
  return (
    <Dialog
      open
      onOpenChange={onClose}
      width={560}
      className="dialog-tall"
      badge={<small className={style.eyebrow}>{book.title}</small>}
      title="章节清单"
      description="漏掉或多出来的标题、特别长或特别短的章，多半是分章的地方不对。"
      footer={
        <>
          <span className={`grow fine ${style.foot}`}>
            {chapters && `共 ${grouped(chapters.length)} 章`}
          </span>
          <Button onClick={onClose}>关闭</Button>
        </>
      }
    >
      {!chapters && <p role="status">正在读取章节清单…</p>}
      {chapters?.length === 0 && <p className="section-none">读不到这本书的章节清单。</p>}
      <ol>
        {chapters?.map(({ number, heading, chars }) => (
          <li key={number} className={style.chapter}>
            <span className="num faint">{number}</span>
            <span className="cut" title={heading}>
              {heading}
            </span>
            <span className="num faint">{grouped(chars)} 字</span>
          </li>
        ))}
      </ol>
    </Dialog>
  );
}

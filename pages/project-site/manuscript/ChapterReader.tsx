import { useMemo, useRef } from 'react';
import { countChapterWords } from '../../../lib/manuscript';
import { useKeptPlace } from '../../files/useKeptPlace';
import { DocumentReader } from '../../reading/document/DocumentReader';
import { openProjectFile } from '../../stores/openProjectFile';
import { useProjectSiteStore } from '../../stores/projectSiteStore';
import { formatCount } from '../pieces/texts';
import { type ChapterNotes, type DeskChapter, deskTitle } from './deskRules';
import style from './manuscript.module.css';

function ChapterText({ path }: { readonly path: string }) {
  const isRead = useProjectSiteStore((site) => site.manuscriptContentPath === path);
  const content = useProjectSiteStore((site) => site.manuscriptContent);
  const hasFailed = useProjectSiteStore((site) => site.manuscriptContentPhase === 'error');
  if (hasFailed) return <p className={style.none}>这一章读不出来</p>;
  if (!isRead) return <p className={`${style.none} ${style.waiting}`}>正在读取正文…</p>;
  return (
    <DocumentReader
      key={path}
      path={path}
      text={content}
      className="desk-text"
      onOpenFile={openProjectFile}
    />
  );
}

/** The chapter that is open, as a reader would see it. */
export function ChapterReader({
  chapter,
  notes,
}: {
  readonly chapter: DeskChapter | undefined;
  readonly notes: ChapterNotes;
}) {
  const current = chapter?.key === notes.currentKey ? notes.current : undefined;
  const content = useProjectSiteStore(({ manuscriptContentPath, manuscriptContent }) =>
    manuscriptContentPath === chapter?.path ? manuscriptContent : undefined,
  );
  const words = useMemo(
    () => (content === undefined ? (current?.wordCount ?? 0) : countChapterWords(content)),
    [content, current],
  );
  const target = current?.target;
  const viewer = useRef<HTMLElement>(null);
  const projectId = useProjectSiteStore((site) => site.projectId);
  useKeptPlace(viewer, `${projectId}:${chapter?.path}`, 'read');
  return (
    <section className="desk-main" aria-label="正文" ref={viewer}>
      <header className="desk-head">
        <h2 className="cut grow">{deskTitle(chapter, notes)}</h2>
        {chapter && (
          <span className="num">
            {formatCount(words)}
            {target ? ` / ${formatCount(target)}` : ''} 字
          </span>
        )}
      </header>
      <p className={style.marks}>
        行内标记：<mark>选中原文</mark>
        <mark className={style.ai}>AI 改动</mark>
      </p>
      {chapter ? <ChapterText path={chapter.path} /> : <p className={style.none}>先选一章</p>}
    </section>
  );
}

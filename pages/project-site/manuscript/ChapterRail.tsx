import { Check } from 'lucide-react';
import { type KeyboardEvent, useLayoutEffect, useRef } from 'react';
import { useVisibleRows } from '../../files/tree/useVisibleRows';
import { Icon } from '../../kit/Icon';
import { useOneStop } from '../../kit/oneStop';
import { useProjectSiteStore } from '../../stores/projectSiteStore';
import { type ChapterNotes, type DeskChapter, summarize } from './deskRules';
import style from './manuscript.module.css';

/** The height of a row, as the style has it. */
const ROW_HEIGHT = 50;

function moveByKey(event: KeyboardEvent<HTMLElement>): void {
  const { target: row } = event;
  if (!(row instanceof HTMLElement) || !row.matches('.rail-row')) return;
  const next = { ArrowDown: row.nextElementSibling, ArrowUp: row.previousElementSibling }[
    event.key
  ];
  if (!(next instanceof HTMLElement) || !next.matches('.rail-row')) return;
  next.focus();
  event.preventDefault();
}

/** The chapters below each other. Of thousands only those in sight are drawn. */
export function ChapterRail({
  chapters,
  active,
  notes,
  onChoose,
}: {
  readonly chapters: readonly DeskChapter[];
  readonly active: DeskChapter | undefined;
  readonly notes: ChapterNotes;
  readonly onChoose: (path: string) => void;
}) {
  const phase = useProjectSiteStore((site) => site.manuscriptEntriesPhase);
  const list = useRef<HTMLDivElement>(null);
  const activeIndex = active ? chapters.indexOf(active) : -1;

  const shownPath = useRef<string>(undefined);
  useLayoutEffect(() => {
    const rows = list.current;
    if (!rows || activeIndex < 0 || shownPath.current === active?.path) return;
    shownPath.current = active?.path;
    const top = activeIndex * ROW_HEIGHT;
    const isInSight =
      top >= rows.scrollTop && top + ROW_HEIGHT <= rows.scrollTop + rows.clientHeight;
    if (!isInSight) rows.scrollTop = top - (rows.clientHeight - ROW_HEIGHT) / 2;
  }, [active, activeIndex]);
  const { from, to, above, below } = useVisibleRows(list, chapters.length, ROW_HEIGHT);

  const { leaveBackwards, ...stop } = useOneStop(
    (rows) => rows.querySelector<HTMLElement>('[aria-current]') ?? rows.querySelector('.rail-row'),
  );
  const none = { loading: '正在读取章节…', error: '正文目录读不出来', idle: '', ready: '' }[phase];
  return (
    <nav className="rail" aria-label="章节轨道">
      <header className="rail-head">
        <h2>章节轨道</h2>
        {chapters.length > 0 && `${chapters.length} 章 · 点章节切换`}
      </header>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: its rows are buttons. */}
      <div
        ref={list}
        className="rail-rows"
        {...stop}
        onKeyDown={(event) => {
          leaveBackwards(event);
          moveByKey(event);
        }}
      >
        {chapters.length === 0 && <p className={style.none}>{none || '正文目录里还没有章节'}</p>}
        <div style={{ height: above }} />
        {chapters.slice(from, to).map((chapter) => {
          const { heading, status, note } = summarize(chapter, notes);
          return (
            <button
              key={chapter.path}
              type="button"
              tabIndex={-1}
              className={`rail-row ${style.row}`}
              title={note ? `${heading} · ${note}` : heading}
              aria-current={chapter === active || undefined}
              onClick={() => onChoose(chapter.path)}
            >
              <b>
                <span className="cut">{heading}</span>
                {status === 'done' && <Icon of={Check} size={12} className="faint" />}
                {status === 'writing' && <i className="dot" />}
              </b>
              <small>{note}</small>
            </button>
          );
        })}
        <div style={{ height: below }} />
      </div>
    </nav>
  );
}

import { Check } from 'lucide-react';
import { Icon } from '../../kit/Icon';
import { useProjectSiteStore } from '../../stores/projectSiteStore';
import { Rail } from '../pieces/Rail';
import { type ChapterNotes, type DeskChapter, summarize } from './deskRules';
import style from './manuscript.module.css';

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
  const none = { loading: '正在读取章节…', error: '正文目录读不出来', idle: '', ready: '' }[phase];
  return (
    <Rail
      title="章节轨道"
      note={
        chapters.length > 0 ? `${chapters.length} 章 · 点章节切换` : none || '正文目录里还没有章节'
      }
      rows={chapters}
      active={active}
      rowHeight={50}
      rowStyle={style.row}
      keyOf={({ path }) => path}
      draw={(chapter) => {
        const { heading, status, note } = summarize(chapter, notes);
        const content = (
          <>
            <b>
              <span className="cut">{heading}</span>
              {status === 'done' && <Icon of={Check} size={12} className="faint" />}
              {status === 'writing' && <i className="dot" />}
            </b>
            <small>{note}</small>
          </>
        );
        return { hint: note ? `${heading} · ${note}` : heading, content };
      }}
      onChoose={({ path }) => onChoose(path)}
    />
  );
}

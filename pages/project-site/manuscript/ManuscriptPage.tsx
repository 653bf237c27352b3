import { useMemo, useState } from 'react';
import { useProjectSiteStore } from '../../stores/projectSiteStore';
import { Filters } from '../pieces/Filters';
import { ChapterRail } from './ChapterRail';
import { ChapterReader } from './ChapterReader';
import { chapterNotes, type Manuscript } from './deskRules';
import { useManuscript } from './useManuscript';

const panes = [
  { value: 'rail', label: '章节' },
  { value: 'text', label: '正文' },
] as const;
const noManuscript: Manuscript = {};

/** The chapters of the work, and the one that is open. A narrow panel shows one of the two. */
export function ManuscriptPage() {
  const manuscript = useProjectSiteStore(({ domain }) => domain?.archive.manuscript);
  const notes = useMemo(() => chapterNotes(manuscript ?? noManuscript), [manuscript]);
  const { chapters, active } = useManuscript();
  const [pane, setPane] = useState<'rail' | 'text'>('text');
  return (
    <div className="desk" data-pane={pane}>
      <Filters
        className="desk-panes"
        label="切换正文台分栏"
        options={panes}
        value={pane}
        onChange={setPane}
      />
      <ChapterRail
        chapters={chapters}
        active={active}
        notes={notes}
        onChoose={(path) => {
          useProjectSiteStore.getState().setManuscriptActivePath(path);
          setPane('text');
        }}
      />
      <ChapterReader chapter={active} notes={notes} />
    </div>
  );
}

import { useState } from 'react';
import type { PlotLine } from '../../../shared/records/archive';
import { classes } from '../../kit/classes';
import { Section, SectionNone } from '../../kit/Section';
import { Filters } from '../pieces/Filters';
import style from './plot.module.css';
import {
  FORESHADOW_STATE_LABELS,
  foreshadowRecordFor,
  foreshadowRows,
  linesOf,
  type Plot,
  type PlotDrawerTarget,
  pickedVolume,
  volumeTitle,
} from './plotRules';

const KINDS = { main: '主线', sub: '支线' } as const;

/** A line of the plot with the hints that hang on it, from where each is planted to where it is tied up. */
function PlotLineTrunk({
  lineKey,
  line,
  records,
  onOpenDrawer,
}: {
  readonly lineKey: string;
  readonly line: PlotLine;
  readonly records: Plot['foreshadows'];
  readonly onOpenDrawer: (target: PlotDrawerTarget) => void;
}) {
  const { name, kind, summary } = line;
  const rows = foreshadowRows(line, records);
  return (
    <article className={style.trunk}>
      <header>
        <h3 className="row-flex">
          <span className="named">{name}</span>
          {kind && <span className="tag">{KINDS[kind]}</span>}
        </h3>
        {summary && <p className="muted">{summary}</p>}
      </header>
      {rows.length === 0 ? (
        <p className="faint">这条线暂无伏笔 · 对话里说「给这条线埋一个伏笔」即可</p>
      ) : (
        <ul className={`strand ${style.fores}`}>
          {rows.map(({ key, entry }) => {
            const { title, inChapter, outChapter, state } = foreshadowRecordFor(entry, records);
            const isLate = state === 'overdue';
            const begin = [title, inChapter].filter(Boolean).join('：');
            const end = [outChapter, isLate && FORESHADOW_STATE_LABELS.overdue];
            return (
              <li key={key} className={classes(isLate && style.late)}>
                <button
                  type="button"
                  className={`row-flex ${style.fore}`}
                  title={begin}
                  onClick={() => onOpenDrawer({ kind: 'foreshadow', lineKey, key })}
                >
                  <span className="cut">{begin}</span>
                  <i>→</i>
                  <span>{end.filter(Boolean).join(' · ')}</span>
                </button>
              </li>
            );
          })}
        </ul>
      )}
    </article>
  );
}

/** The lines of the plot, volume by volume. */
export function PlotLinesCard({
  title,
  plot,
  onOpenDrawer,
}: {
  readonly title: string;
  readonly plot: Plot;
  readonly onOpenDrawer: (target: PlotDrawerTarget) => void;
}) {
  const { volumes = [], lines = [], foreshadows } = plot;
  const [pickedId, setPickedId] = useState<string>();
  const picked = pickedVolume(volumes, pickedId);
  const shown = linesOf(picked, plot);
  return (
    <Section title={title} sub="按卷组织 · 主干＝剧情线 · 伏笔挂在所属剧情线下（标明埋设／回收章）">
      {lines.length === 0 && <SectionNone>还没有剧情线</SectionNone>}
      {lines.length > 0 && picked && (
        <Filters
          label="按卷切换剧情线"
          options={volumes.map((volume) => ({ value: volume.id, label: volumeTitle(volume) }))}
          value={picked.id}
          onChange={setPickedId}
        />
      )}
      {lines.length > 0 && shown.length === 0 && <SectionNone>这一卷还没有剧情线</SectionNone>}
      {shown.map(({ key, entry }) => (
        <PlotLineTrunk
          key={key}
          lineKey={key}
          line={entry}
          records={foreshadows}
          onOpenDrawer={onOpenDrawer}
        />
      ))}
    </Section>
  );
}

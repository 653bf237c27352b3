import type { ReactNode } from 'react';
import type { PlotAct, PlotForeshadow, PlotVolume } from '../../../shared/records/archive';
import { Button } from '../../kit/Button';
import { useProjectSiteStore } from '../../stores/projectSiteStore';
import { MarkdownBlock } from '../pieces/MarkdownBlock';
import { withKeys } from '../pieces/withKeys';
import style from './plot.module.css';
import { actRows, FORESHADOW_STATE_LABELS, type PlotDetail, volumeTitle } from './plotRules';

function Rows({ rows }: { readonly rows: readonly (readonly [string, string | undefined])[] }) {
  const filled = rows.flatMap(([label, value]) => (value ? [{ label, value }] : []));
  if (filled.length === 0) return null;
  return (
    <dl className="facts">
      {filled.flatMap(({ label, value }) => [
        <dt key={label}>{label}</dt>,
        <dd key={`${label}:`}>
          <MarkdownBlock text={value} />
        </dd>,
      ])}
    </dl>
  );
}

function Part({ label, children }: { readonly label: string; readonly children: ReactNode }) {
  return (
    <>
      <h3 className="label">{label}</h3>
      {children}
    </>
  );
}

/** Titles with what is said of each. */
function Entries({
  entries,
}: {
  readonly entries: readonly { readonly title?: string; readonly note?: string }[];
}) {
  return (
    <ul className={style.entries}>
      {withKeys(entries, ({ title = '' }) => title).map(({ key, entry }) => (
        <li key={key}>
          <b>{entry.title}</b>
          {entry.note && <MarkdownBlock text={entry.note} />}
        </li>
      ))}
    </ul>
  );
}

function VolumeDetail({ volume }: { readonly volume: PlotVolume }) {
  const { goal, enemy, climax, docs = [], foreshadows = [] } = volume;
  const acts = actRows(volume).map(({ entry }) => entry);
  return (
    <>
      <p className="drawer-lead">{volumeTitle(volume)}</p>
      <Rows
        rows={[
          ['卷目标', goal],
          ['卷级敌人', enemy],
          ['卷末爽点', climax],
        ]}
      />
      {docs.length > 0 && (
        <Part label="卷内文档">
          {withKeys(docs, ({ title }) => title).map(({ key, entry }) => (
            <div key={key} className={style.document}>
              <Entries entries={[entry]} />
              <Entries entries={entry.sections ?? []} />
            </div>
          ))}
        </Part>
      )}
      <Part label="下辖幕纲">
        {acts.length > 0 ? <Entries entries={acts} /> : <p>这一卷还没有幕纲</p>}
      </Part>
      <Part label="本卷伏笔">
        {foreshadows.length > 0 ? (
          <Entries entries={foreshadows.map((title) => ({ title }))} />
        ) : (
          <p>本卷还没有伏笔</p>
        )}
      </Part>
    </>
  );
}

function ActDetail({ act: { title, note, chapters = [] } }: { readonly act: PlotAct }) {
  return (
    <>
      <p className="drawer-lead">{title}</p>
      <Rows rows={[['幕目标', note]]} />
      <Part label="下辖章纲">
        {chapters.length > 0 ? (
          <Entries entries={chapters.map((chapter) => ({ title: chapter }))} />
        ) : (
          <p>还没有登记章纲，章纲在正文台右栏逐章维护</p>
        )}
      </Part>
    </>
  );
}

function ForeshadowDetail({ foreshadow }: { readonly foreshadow: PlotForeshadow }) {
  const { inChapter, outChapter, state, content, line, relatedSetting, advice } = foreshadow;
  const text = (label: string, value: string | undefined) =>
    value && (
      <Part label={label}>
        <MarkdownBlock text={value} />
      </Part>
    );
  return (
    <>
      <dl className="facts">
        <dt>埋设章</dt>
        <dd>{inChapter}</dd>
        <dt>计划回收</dt>
        <dd>{outChapter}</dd>
        <dt>当前状态</dt>
        <dd>{state && FORESHADOW_STATE_LABELS[state]}</dd>
      </dl>
      {text('伏笔内容', content)}
      {text('所属剧情线', line)}
      {relatedSetting && (
        <Part label="关联设定">
          <Button
            isSmall
            onClick={() => useProjectSiteStore.getState().setActivePageId('settings')}
          >
            世界观 · {relatedSetting} ›
          </Button>
        </Part>
      )}
      {text('处理建议', advice)}
    </>
  );
}

/** All that the archive knows of a volume, an act or a hint. */
export function PlotDetailView({ detail }: { readonly detail: PlotDetail }) {
  if (detail.kind === 'volume') return <VolumeDetail volume={detail.volume} />;
  if (detail.kind === 'act') return <ActDetail act={detail.act} />;
  return <ForeshadowDetail foreshadow={detail.foreshadow} />;
}

import { useState } from 'react';
import type { PlotVolume } from '../../../shared/records/archive';
import { Section, SectionNone } from '../../kit/Section';
import style from './plot.module.css';
import { actRows, type Plot, type PlotDrawerTarget, pickedVolume, volumeTitle } from './plotRules';

type OpenDrawer = (target: PlotDrawerTarget) => void;

function More({ of, onClick }: { readonly of: string; readonly onClick: () => void }) {
  return (
    <button type="button" className="more" aria-label={`${of} 详情`} onClick={onClick}>
      详情 ›
    </button>
  );
}

function Acts({
  volume,
  onOpenDrawer,
}: {
  readonly volume: PlotVolume;
  readonly onOpenDrawer: OpenDrawer;
}) {
  const { title = '' } = volume;
  const acts = actRows(volume);
  return (
    <>
      <div className="split-head">
        <h3>幕纲</h3>
        <span className="cut">
          {title} · {acts.length} 幕
        </span>
        <span className="end cut">层级：隶属{title}</span>
      </div>
      {acts.length === 0 && <SectionNone>这一卷还没有幕纲</SectionNone>}
      <ol className={`strand ${style.acts}`}>
        {acts.map(({ key, entry: act }) => (
          <li key={key}>
            <div className={`row-flex ${style.act}`}>
              <h4 className="grow">{act.title}</h4>
              <More
                of={act.title ?? ''}
                onClick={() => onOpenDrawer({ kind: 'act', volumeId: volume.id, key })}
              />
            </div>
            {act.note && <p className="muted">{act.note}</p>}
          </li>
        ))}
      </ol>
    </>
  );
}

/** The volumes of the work, and the acts of the one that is picked. */
export function OutlineCard({
  title,
  plot: { volumes = [] },
  onOpenDrawer,
}: {
  readonly title: string;
  readonly plot: Plot;
  readonly onOpenDrawer: OpenDrawer;
}) {
  const [pickedId, setPickedId] = useState<string>();
  const picked = pickedVolume(volumes, pickedId);
  return (
    <Section
      title={title}
      sub="卷纲 → 幕纲 · 每卷的幕纲各自独立 · 点卷切换，点「详情 ›」看完整信息"
    >
      {!picked && <SectionNone>还没有剧情大纲</SectionNone>}
      {picked && (
        <div className="split">
          <div>
            <div className="split-head">
              <h3>卷纲</h3>
              {volumes.length} 卷 · 点选联动右列
            </div>
            <ul>
              {volumes.map((volume) => (
                <li key={volume.id} className="pick" aria-current={volume === picked || undefined}>
                  <button
                    type="button"
                    className="grow"
                    aria-pressed={volume === picked}
                    onClick={() => setPickedId(volume.id)}
                  >
                    <b>{volumeTitle(volume)}</b>
                    {volume.goal && <small>{volume.goal}</small>}
                  </button>
                  <More
                    of={volumeTitle(volume)}
                    onClick={() => onOpenDrawer({ kind: 'volume', id: volume.id })}
                  />
                </li>
              ))}
            </ul>
          </div>
          <div>
            <Acts volume={picked} onOpenDrawer={onOpenDrawer} />
          </div>
        </div>
      )}
    </Section>
  );
}

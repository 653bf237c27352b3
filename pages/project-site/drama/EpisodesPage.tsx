import { useMemo, useState } from 'react';
import { countShotRows, reviewVerdict } from '../../../lib/script';
import { Button } from '../../kit/Button';
import { Section, SectionNone } from '../../kit/Section';
import { useProjectSiteStore } from '../../stores/projectSiteStore';
import { sendPromptToComposer } from '../../stores/sendPromptToComposer';
import { useReading } from '../../stores/useReading';
import { Facts } from '../pieces/Facts';
import { EpisodeMarks, type EpisodeProductionState } from './EpisodeMarks';
import style from './EpisodesPage.module.css';
import {
  beatFacts,
  beatSummary,
  type DramaEpisode,
  type EpisodeOutlineEntry,
  outlineEpisodes,
  readBeats,
  titleOf,
} from './episodes';
import { readDramaTexts, useDramaEpisodes } from './useDramaEpisodes';

type ProductionStates = ReadonlyMap<string, EpisodeProductionState>;

async function readProduction(
  projectId: string,
  episodes: readonly DramaEpisode[],
): Promise<ProductionStates> {
  const files = episodes.flatMap(({ shots, review }) => [shots ?? [], review ?? []].flat());
  const texts = await readDramaTexts(projectId, [...new Set(files)]);
  return new Map(
    episodes.map(({ id, shots, review }) => {
      const plan = texts.get(shots?.path ?? '');
      const verdict =
        reviewVerdict(texts.get(review?.path ?? '') ?? '', id, review?.path) ?? undefined;
      return [id, { shots: plan === undefined ? undefined : countShotRows(plan), verdict }];
    }),
  );
}

function openScript(episodeId: string): void {
  const site = useProjectSiteStore.getState();
  site.setDramaActiveEpisode(episodeId);
  site.setDramaScriptView('script');
  site.setActivePageId('script');
}

function EpisodeDetail({
  entry,
  state,
}: {
  readonly entry: EpisodeOutlineEntry;
  readonly state: EpisodeProductionState | undefined;
}) {
  const { id, beat, production } = entry;
  const summary = beatSummary(beat);
  return (
    <div className={style.detail}>
      <div className="split-head">
        <h3 className="grow">{titleOf(entry)} · 分集卡点</h3>
        <button type="button" className="more" onClick={() => openScript(id)}>
          看剧本 ›
        </button>
      </div>
      {summary && <p className={style.lead}>{summary}</p>}
      {beat ? <Facts rows={beatFacts(beat)} /> : <SectionNone>这一集还没有分集卡点。</SectionNone>}
      <h3 className="label">生产状态</h3>
      <EpisodeMarks production={production} state={state} isFull />
      {beat && <p className="source">来源：{beat.path}</p>}
    </div>
  );
}

function Outline({
  entries,
  states,
  selected,
  onSelect,
}: {
  readonly entries: readonly EpisodeOutlineEntry[];
  readonly states: ProductionStates | undefined;
  readonly selected: EpisodeOutlineEntry;
  readonly onSelect: (id: string) => void;
}) {
  return (
    <div className="split">
      <div>
        <div className="split-head">
          <h3>集纲</h3>
          {entries.length} 集 · 点选切换
        </div>
        <ol>
          {entries.map((entry) => {
            const { id, beat, production } = entry;
            const summary = beatSummary(beat);
            return (
              <li key={id} className="pick" aria-current={entry === selected || undefined}>
                <button type="button" className="grow" onClick={() => onSelect(id)}>
                  <b>{titleOf(entry)}</b>
                  {summary && <small className="cut">{summary}</small>}
                  <EpisodeMarks production={production} state={states?.get(id)} />
                </button>
              </li>
            );
          })}
        </ol>
      </div>
      <EpisodeDetail entry={selected} state={states?.get(selected.id)} />
    </div>
  );
}

/** The episodes of a short drama: what is planned for each, and what has been made of it. */
export function EpisodesPage() {
  const { projectId, phase, files, episodes } = useDramaEpisodes();
  const { value: plans } = useReading(
    () => readDramaTexts(projectId ?? '', files.beats),
    projectId,
    files,
  );
  const { value: states } = useReading(
    () => readProduction(projectId ?? '', episodes),
    projectId,
    episodes,
  );
  const beats = useMemo(
    () =>
      readBeats(
        Array.from(plans ?? [], ([path, text]) => ({ path, text })),
        episodes,
      ),
    [plans, episodes],
  );
  const entries = useMemo(() => outlineEpisodes(beats, episodes), [beats, episodes]);
  const [selectedId, select] = useState<string>();
  const chosen = entries.find(({ id }) => id === selectedId);
  const selected = chosen ?? entries[0];

  const scripted = entries.filter(({ production }) => production?.script).length;
  const shot = entries.filter(({ production }) => production?.shots).length;
  const reviewed = entries.filter(({ id }) => states?.get(id)?.verdict).length;
  const lastPlan = beats.at(-1)?.path ?? files.beats[0]?.path;
  const next = lastPlan
    ? `@${lastPlan} 排下一集，先给分集卡点，再写剧本。`
    : '先建分集卡点表，再排下一集。';
  const lacking =
    chosen ?? entries.find(({ production }) => production?.script && !production.shots);
  const shots = lacking
    ? `补齐 ${lacking.id.startsWith('row-') ? lacking.label : lacking.id} 的镜头意图表，每集 12-13 镜。`
    : '补齐缺失的镜头意图表，每集 12-13 镜。';

  return (
    <div className="site-page">
      <Section
        title="分集"
        sub={`${entries.length} 集 · 剧本 ${scripted} · 镜头意图 ${shot} · 已审 ${reviewed}`}
        beside={
          <span className={style.actions}>
            <Button isSmall onClick={() => sendPromptToComposer(shots)}>
              补齐镜头意图
            </Button>
            <Button isSmall tone="primary" onClick={() => sendPromptToComposer(next)}>
              让 Agent 排下一集
            </Button>
          </span>
        }
      >
        {selected ? (
          <Outline entries={entries} states={states} selected={selected} onSelect={select} />
        ) : (
          <SectionNone>
            {phase === 'loading'
              ? '正在读取集列表…'
              : '还没有分集。先让 Agent 排第一集，写清冲突、卡点与镜头预算。'}
          </SectionNone>
        )}
      </Section>
    </div>
  );
}

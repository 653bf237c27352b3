import { Check } from 'lucide-react';
import { Tabs } from 'radix-ui';
import { useEffect, useState } from 'react';
import { countShotRows, reviewLabel, reviewVerdict } from '../../../lib/script';
import type { Option } from '../../kit/Choice';
import { classes } from '../../kit/classes';
import { Icon } from '../../kit/Icon';
import { SectionNone } from '../../kit/Section';
import { DocumentReader } from '../../reading/document/DocumentReader';
import { openLinkedFile } from '../../stores/openProjectFile';
import { useProjectSiteStore } from '../../stores/projectSiteStore';
import { Filters } from '../pieces/Filters';
import { Rail } from '../pieces/Rail';
import { formatCount } from '../pieces/texts';
import type { DramaEpisode } from './episodes';
import style from './ScriptDesk.module.css';
import { ShotIntentTable } from './ShotIntentTable';
import { useDramaEpisodes, useDramaText } from './useDramaEpisodes';

type Pane = 'rail' | 'text';

const PANES: readonly Option<Pane>[] = [
  { value: 'rail', label: '集' },
  { value: 'text', label: '剧本' },
];

const VIEWS = [
  { value: 'script', label: '剧本' },
  { value: 'shots', label: '镜头意图' },
] as const;

type View = (typeof VIEWS)[number]['value'];

const isView = (value: string): value is View => VIEWS.some((view) => view.value === value);

/** The episode that the author has chosen, also when nothing is written of it; else the latest. */
function useActiveEpisode(episodes: readonly DramaEpisode[]): DramaEpisode | undefined {
  const activeId = useProjectSiteStore((site) => site.dramaActiveEpisode);
  const latest = episodes.findLast(({ script }) => script) ?? episodes.at(-1);
  const latestId = latest?.id;
  useEffect(() => {
    if (activeId === null && latestId !== undefined) {
      useProjectSiteStore.getState().setDramaActiveEpisode(latestId);
    }
  }, [activeId, latestId]);
  return activeId === null ? latest : episodes.find(({ id }) => id === activeId);
}

function EpisodeRail({
  episodes,
  active,
  isLoading,
  onChoose,
}: {
  readonly episodes: readonly DramaEpisode[];
  readonly active: DramaEpisode | undefined;
  readonly isLoading: boolean;
  readonly onChoose: (id: string) => void;
}) {
  const none = isLoading ? '正在读取集…' : '还没有剧本';
  return (
    <Rail
      title="集轨道"
      note={episodes.length > 0 ? `${episodes.length} 集 · 点集切换` : none}
      rows={episodes}
      active={active}
      rowHeight={32}
      rowStyle={style.row}
      keyOf={({ id }) => id}
      draw={({ label, script }) => {
        const content = (
          <>
            <b>
              <span className="cut">{label}</span>
              {script && <Icon of={Check} size={12} className="faint" />}
            </b>
            <small>{script ? '已写' : '未写'}</small>
          </>
        );
        return { hint: label, content };
      }}
      onChoose={({ id }) => onChoose(id)}
    />
  );
}

function Script({ path, text }: { readonly path: string; readonly text: string }) {
  return (
    <div className={classes('desk-text', style.play)}>
      <DocumentReader text={text} path={path} onOpenFile={openLinkedFile} />
    </div>
  );
}

function None({ children }: { readonly children: string }) {
  return (
    <div className={style.none}>
      <SectionNone>{children}</SectionNone>
    </div>
  );
}

/** The scripts of a short drama beside the list of its episodes, and the shots planned for each. */
export function ScriptDesk() {
  const { phase, files, episodes } = useDramaEpisodes();
  const active = useActiveEpisode(episodes);
  const view = useProjectSiteStore((site) => site.dramaScriptView);
  const [pane, setPane] = useState<Pane>('text');
  const script = useDramaText(active?.script, files);
  const shots = useDramaText(active?.shots, files);
  const review = useDramaText(active?.review, files);

  const choose = (id: string) => {
    useProjectSiteStore.getState().setDramaActiveEpisode(id);
    setPane('text');
  };
  const judged = reviewVerdict(review.value ?? '', active?.id ?? '', active?.review?.path);
  const verdict = `审稿 ${reviewLabel(judged)}`;
  // A text that was not read has no length, rather than none at all.
  const figureOf = (text: string | undefined, figure: (text: string) => string) =>
    text === undefined ? verdict : `${figure(text)} · ${verdict}`;
  const notes: Readonly<Record<View, string>> = {
    script: active?.script
      ? figureOf(script.value, (text) => `${formatCount(text.replace(/\s/g, '').length)} 字`)
      : '这一集还没有剧本',
    shots: active?.shots
      ? figureOf(shots.value, (text) => `${countShotRows(text)} 镜`)
      : '这一集还没有镜头意图表',
  };
  const title = VIEWS.find(({ value }) => value === view)?.label;

  return (
    <div className="desk" data-pane={pane}>
      <Filters
        className="desk-panes"
        label="切换剧本台分栏"
        options={PANES}
        value={pane}
        onChange={setPane}
      />
      <EpisodeRail
        episodes={episodes}
        active={active}
        isLoading={phase === 'loading'}
        onChoose={choose}
      />
      <Tabs.Root
        className="desk-main"
        value={view}
        onValueChange={(next) =>
          isView(next) && useProjectSiteStore.getState().setDramaScriptView(next)
        }
      >
        <header className="desk-head">
          <h2 className="cut">{active ? `${active.label} · ${title}` : title}</h2>
          <Tabs.List className={classes('filters', style.views)} aria-label="剧本还是镜头意图">
            {VIEWS.map(({ value, label }) => (
              <Tabs.Trigger key={value} value={value}>
                {label}
              </Tabs.Trigger>
            ))}
          </Tabs.List>
          <span className={classes('num cut', style.note)}>{notes[view]}</span>
        </header>
        <Tabs.Content value="script" className={`fill ${style.body}`}>
          {script.phase === 'idle' && <None>还没有剧本。先让 Agent 按分集卡点表写这一集。</None>}
          {script.phase === 'loading' && <None>正在读取剧本…</None>}
          {script.phase === 'error' && <None>这一集读不出来</None>}
          {script.value !== undefined && active?.script && (
            <Script key={active.id} path={active.script.path} text={script.value} />
          )}
        </Tabs.Content>
        <Tabs.Content value="shots" className={`fill ${style.body}`}>
          {shots.phase === 'idle' && (
            <None>这一集还没有镜头意图表。先有剧本，再让 Agent 拆 12-13 镜。</None>
          )}
          {shots.phase === 'loading' && <None>正在读取镜头意图表…</None>}
          {shots.phase === 'error' && <None>镜头意图表读不出来。</None>}
          {shots.value !== undefined && <ShotIntentTable key={active?.id} text={shots.value} />}
        </Tabs.Content>
      </Tabs.Root>
    </div>
  );
}

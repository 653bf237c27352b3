import { CircleAlert, RefreshCw, Search } from 'lucide-react';
import { useMemo, useState } from 'react';
import { bridge } from '../bridge/bridge';
import { Button } from '../kit/Button';
import { Segmented, Select } from '../kit/Choice';
import { classes } from '../kit/classes';
import { Icon } from '../kit/Icon';
import { PageTitle } from '../kit/PageTitle';
import { SearchField } from '../kit/SearchField';
import { useConversationStore } from '../stores/conversationStore';
import { type SkillLibrarySource, useSettingsStore } from '../stores/settingsStore';
import { useOneAction } from '../stores/useOneAction';
import { ShelfSection } from './ShelfSection';
import { SkillCard } from './SkillCard';
import { SkillMakers } from './SkillMakers';
import style from './skills.module.css';
import {
  listSkills,
  offeredSkills,
  type ShelfFilter,
  skillIdentity,
  skillTags,
} from './skillTexts';

const FEATURED = 3;
const STATES = [
  { value: 'all', label: '全部状态' },
  { value: 'installed', label: '已安装' },
  { value: 'updates', label: '有更新' },
] as const;
const EVERYTHING: Pick<ShelfFilter, 'tag' | 'state'> = { tag: 'all', state: 'all' };

/** Fetches the catalogue in sight anew. */
function useRefresh(source: SkillLibrarySource) {
  const hasProject = useConversationStore((store) => store.selectedProject !== null);
  const { isBusy, error, act } = useOneAction();
  const refresh = () =>
    act(async () => {
      const { refreshRemoteSkills, reloadSelectedProjectSkills } = useConversationStore.getState();
      if (source === 'system') await refreshRemoteSkills();
      else await bridge.refreshCommunityCatalog(true);
      await reloadSelectedProjectSkills();
    }, '目录没有刷新，请稍后重试。');
  return { refresh, isBusy, error, canRefresh: !isBusy && (source === 'community' || hasProject) };
}

/** What the maker and other authors offer. */
export function SkillShelf({
  onImport,
  onOpen,
}: {
  readonly onImport: () => void;
  readonly onOpen: (identity: string) => void;
}) {
  const skills = useConversationStore((store) => store.skills);
  const source = useSettingsStore((settings) => settings.skillLibrarySource);
  const { refresh, isBusy, error, canRefresh } = useRefresh(source);
  const [search, setSearch] = useState('');
  const [narrowing, setNarrowing] = useState(EVERYTHING);
  const { tag, state } = narrowing;
  const listed = useMemo(
    () => listSkills(skills, { source, search, tag, state }),
    [skills, source, search, tag, state],
  );
  const tags = useMemo(() => {
    const all = offeredSkills(skills, source).flatMap(skillTags);
    return [...new Set(all)].sort((a, b) => a.localeCompare(b, 'zh-CN'));
  }, [skills, source]);
  const isFiltered = search !== '' || tag !== 'all' || (source === 'community' && state !== 'all');
  const featured =
    search.trim() === '' && tag === 'all' && state === 'all'
      ? listed
          .filter((skill) => typeof skill.featured === 'number')
          .toSorted((a, b) => (a.featured ?? 0) - (b.featured ?? 0))
          .slice(0, FEATURED)
      : [];
  const others = listed.filter((skill) => !featured.includes(skill));

  return (
    <>
      <PageTitle title="技能市场" telling="挑一个能直接用的能力，装进你的项目。">
        <SkillMakers onImport={onImport} />
        <Button
          tone="quiet"
          icon={RefreshCw}
          isBusy={isBusy}
          disabled={!canRefresh}
          onClick={() => void refresh()}
        >
          {isBusy ? '刷新中…' : source === 'community' ? '刷新目录' : '刷新'}
        </Button>
      </PageTitle>
      <div className={`row-flex ${style.bar}`}>
        <Segmented
          label="来源"
          value={source}
          onChange={(next) => {
            useSettingsStore.setState({ skillLibrarySource: next });
            setNarrowing(EVERYTHING);
          }}
          options={(['system', 'community'] as const).map((value) => ({
            value,
            label: (
              <>
                {value === 'system' ? '官方技能' : '社区技能'}
                <span className="num faint">{offeredSkills(skills, value).length}</span>
              </>
            ),
          }))}
        />
        <SearchField
          label="搜索技能"
          placeholder="搜索名称、描述或标签"
          value={search}
          onChange={setSearch}
          clearTitle="清空搜索"
        />
        <Select
          label="技能标签"
          value={tag}
          onChange={(next) => setNarrowing({ ...narrowing, tag: next })}
          options={[
            { value: 'all', label: '全部标签' },
            ...tags.map((name) => ({ value: name, label: name })),
          ]}
        />
        {source === 'community' && (
          <Select
            label="安装状态"
            value={state}
            onChange={(next) => setNarrowing({ ...narrowing, state: next })}
            options={STATES}
          />
        )}
        <span className="grow" />
        <span className="faint" role="status">
          {listed.length} 个技能
        </span>
      </div>
      {error && (
        <p className={classes('notice notice-danger', style.alert)} role="alert">
          <Icon of={CircleAlert} />
          {error}
        </p>
      )}
      {featured.length > 0 && (
        <ShelfSection title="精选" telling="按使用场景挑的三个入口" isFeatured>
          {featured.map((skill) => (
            <SkillCard key={skillIdentity(skill)} skill={skill} isFeatured onOpen={onOpen} />
          ))}
        </ShelfSection>
      )}
      {others.length > 0 && (
        <ShelfSection title="全部技能" telling={`${others.length} 个`}>
          {others.map((skill) => (
            <SkillCard key={skillIdentity(skill)} skill={skill} onOpen={onOpen} />
          ))}
        </ShelfSection>
      )}
      {listed.length === 0 && isFiltered && (
        <div className="empty page-empty">
          <Icon of={Search} size={24} />
          <p>
            <b>没有找到匹配的技能</b>换个关键词或标签再试。
          </p>
          <Button
            onClick={() => {
              setSearch('');
              setNarrowing(EVERYTHING);
            }}
          >
            清空筛选
          </Button>
        </div>
      )}
      {listed.length === 0 && !isFiltered && (
        <div className="empty page-empty">
          <p>
            <b>暂无技能</b>
            {source === 'community'
              ? '刷新目录查看社区技能，选择后手动安装。'
              : '同步官方技能后即可查看可用能力。'}
          </p>
          <Button disabled={!canRefresh} onClick={() => void refresh()}>
            刷新技能
          </Button>
        </div>
      )}
    </>
  );
}

import { ChevronDown, ListChecks, Plus } from 'lucide-react';
import { useDeferredValue, useEffect, useState } from 'react';
import type { ConversationRecord } from '../../../shared/records/conversation';
import type { ListedProject } from '../../bridge/projectOperations';
import { Button, IconButton } from '../../kit/Button';
import { Icon } from '../../kit/Icon';
import { Menu, MenuChoice } from '../../kit/Menu';
import { useOneStop } from '../../kit/oneStop';
import { useConversationStore } from '../../stores/conversationStore';
import { useCollapsedProjects } from './collapsedProjects';
import { NewProjectMenu } from './NewProjectMenu';
import { type Picking, ProjectSection, pairKey } from './ProjectSection';
import { currentRow, moveInList } from './rowKeys';
import style from './sidebar.module.css';

const MINUTE = 60_000;

const scopes = [
  { value: 'all', label: '全部' },
  { value: 'local', label: '本地' },
  { value: 'cloud', label: '云端' },
] as const;

function useMinute(): number {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    const timer = setInterval(() => setNow(Date.now()), MINUTE);
    return () => clearInterval(timer);
  }, []);
  return now;
}

/** The work that the author turns to unfolds. */
function useUnfoldingOfSelected(): void {
  const selectedId = useConversationStore(({ selectedProject }) => selectedProject?.id);
  useEffect(() => {
    if (selectedId) useCollapsedProjects.getState().fold(selectedId, false);
  }, [selectedId]);
}

function ScopeMenu({
  scope,
  onChange,
}: {
  readonly scope: string;
  readonly onChange: (scope: string) => void;
}) {
  return (
    <Menu
      align="end"
      trigger={
        <button type="button" className={`composer-pick ${style.scope}`}>
          <span className="sr">项目范围</span>
          {scopes.find(({ value }) => value === scope)?.label}
          <Icon of={ChevronDown} size={12} />
        </button>
      }
    >
      <MenuChoice value={scope} onChange={onChange} options={scopes} />
    </Menu>
  );
}

/** Every work of the author with what was said about it. */
export function ProjectList() {
  const projects = useConversationStore((store) => store.projects);
  const conversations = useConversationStore(({ projectConversations }) => projectConversations);
  const deleteConversations = useConversationStore((store) => store.deleteConversations);
  const [scope, setScope] = useState<string>('all');
  /** What is picked to be deleted; nothing while the author is not picking. */
  const [picked, setPicked] = useState<ReadonlySet<string>>();
  useUnfoldingOfSelected();

  const selection = projects.flatMap((project) =>
    (conversations[project.id] ?? [])
      .filter(({ id }) => picked?.has(pairKey(project.id, id)))
      .map((conversation) => ({ project, conversation })),
  );
  return (
    <>
      <div className="side-title">
        <span className="grow">项目</span>
        <ScopeMenu scope={scope} onChange={setScope} />
        {!picked && (
          <IconButton
            isSmall
            icon={ListChecks}
            title="批量管理"
            onClick={() => setPicked(new Set())}
          />
        )}
        <NewProjectMenu trigger={<IconButton isSmall icon={Plus} title="新建项目" />} />
      </div>
      {picked && (
        <section className={`fine muted ${style.bulk}`} aria-label="批量删除对话">
          <span className="grow num">已选 {selection.length} 个</span>
          <Button
            isSmall
            tone="danger"
            disabled={selection.length === 0}
            onClick={() => deleteConversations(selection, () => setPicked(undefined))}
          >
            删除
          </Button>
          <Button isSmall tone="quiet" onClick={() => setPicked(undefined)}>
            取消
          </Button>
        </section>
      )}
      <Sections
        projects={projects}
        conversations={conversations}
        scope={scope}
        picked={picked}
        onPick={setPicked}
      />
    </>
  );
}

/** As many works as fill the column of a large window. */
const FIRST_WORKS = 12;

/** Hundreds of rows: what lies below the first view is drawn when nothing else waits. */
function Sections({
  scope,
  picked,
  onPick,
  ...latest
}: {
  readonly projects: readonly ListedProject[];
  readonly conversations: Readonly<Record<string, readonly ConversationRecord[]>>;
  readonly scope: string;
  readonly picked: ReadonlySet<string> | undefined;
  readonly onPick: (change: Picking) => void;
}) {
  const projects = useDeferredValue(latest.projects, latest.projects.slice(0, FIRST_WORKS));
  const conversations = useDeferredValue(latest.conversations);
  const now = useDeferredValue(useMinute());
  const { leaveBackwards, ...stop } = useOneStop(currentRow);
  const listed = projects.filter(({ location }) => scope === 'all' || location === scope);
  return (
    <section
      className="side-list"
      aria-label="项目列表"
      {...stop}
      onKeyDown={(event) => {
        leaveBackwards(event);
        moveInList(event);
      }}
    >
      {listed.map((project) => {
        const own = conversations[project.id];
        return (
          own && (
            <ProjectSection
              key={project.id}
              project={project}
              conversations={own}
              now={now}
              picked={picked}
              onPick={onPick}
            />
          )
        );
      })}
      {listed.length === 0 && projects === latest.projects && (
        <p className="side-row faint">暂无项目</p>
      )}
    </section>
  );
}

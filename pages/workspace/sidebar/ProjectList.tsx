import { ChevronDown, ListChecks, Plus } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { ConversationRecord } from '../../../shared/records/conversation';
import { withMember } from '../../../shared/withMember';
import type { ListedProject } from '../../bridge/projectOperations';
import { Button, IconButton } from '../../kit/Button';
import { Icon } from '../../kit/Icon';
import { Menu, MenuChoice } from '../../kit/Menu';
import { useConversationStore } from '../../stores/conversationStore';
import { ConversationRow, SelectableConversationRow } from './ConversationRow';
import { readCollapsedProjectIds, storeCollapsedProjectIds } from './collapsedProjects';
import { NewProjectMenu } from './NewProjectMenu';
import { ProjectSection } from './ProjectSection';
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

/** Which works are folded. The one that the author turns to unfolds. */
function useCollapsedProjects() {
  const selectedId = useConversationStore(({ selectedProject }) => selectedProject?.id);
  const [ids, setIds] = useState(readCollapsedProjectIds);
  const [seenId, setSeenId] = useState(selectedId);
  const change = (next: ReadonlySet<string>) => {
    setIds(next);
    storeCollapsedProjectIds(next);
  };
  if (selectedId !== seenId) {
    setSeenId(selectedId);
    if (selectedId && ids.has(selectedId)) change(withMember(ids, selectedId, false));
  }
  return { ids, toggle: (id: string) => change(withMember(ids, id)) };
}

const pairKey = (projectId: string, conversationId: string) => `${projectId}\0${conversationId}`;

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
  const now = useMinute();
  const collapsed = useCollapsedProjects();
  const [scope, setScope] = useState<string>('all');
  /** What is picked to be deleted; nothing while the author is not picking. */
  const [picked, setPicked] = useState<ReadonlySet<string>>();

  const listed = projects.filter(({ location }) => scope === 'all' || location === scope);
  const selection = projects.flatMap((project) =>
    (conversations[project.id] ?? [])
      .filter(({ id }) => picked?.has(pairKey(project.id, id)))
      .map((conversation) => ({ project, conversation })),
  );
  const renderConversation = (project: ListedProject) => (conversation: ConversationRecord) => {
    const key = pairKey(project.id, conversation.id);
    return picked ? (
      <SelectableConversationRow
        key={conversation.id}
        conversation={conversation}
        isSelected={picked.has(key)}
        onChange={(isIn) => setPicked(withMember(picked, key, isIn))}
      />
    ) : (
      <ConversationRow
        key={conversation.id}
        project={project}
        conversation={conversation}
        now={now}
      />
    );
  };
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
        <section className={style.bulk} aria-label="批量删除对话">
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
      <section className="side-list" aria-label="项目列表">
        {listed.map((project) => (
          <ProjectSection
            key={project.id}
            project={project}
            conversations={conversations[project.id] ?? []}
            isCollapsed={collapsed.ids.has(project.id)}
            onToggle={() => collapsed.toggle(project.id)}
            renderConversation={renderConversation(project)}
          />
        ))}
        {listed.length === 0 && <p className="side-row faint">暂无项目</p>}
      </section>
    </>
  );
}

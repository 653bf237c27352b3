import {
  Book,
  Clapperboard,
  Cloud,
  Ellipsis,
  FileArchive,
  Folder,
  Pencil,
  Plus,
  Trash2,
} from 'lucide-react';
import { type CSSProperties, memo, Suspense, useState } from 'react';
import type { ConversationRecord } from '../../../shared/records/conversation';
import { withMember } from '../../../shared/withMember';
import type { ListedProject } from '../../bridge/projectOperations';
import { projectCapabilities } from '../../cloud/cloudIds';
import { IconButton } from '../../kit/Button';
import { classes } from '../../kit/classes';
import { Icon } from '../../kit/Icon';
import { LongList } from '../../kit/LongList';
import { laterPart } from '../../kit/laterPart';
import { ContextMenu, Menu, MenuItem, MenuSeparator } from '../../kit/Menu';
import { PathName } from '../../kit/PathName';
import { useConversationStore } from '../../stores/conversationStore';
import { useWorkspaceStore } from '../../stores/workspaceStore';
import { ConversationRow } from './ConversationRow';
import { useCollapsedProjects } from './collapsedProjects';
import style from './sidebar.module.css';

const SelectableConversationRow = laterPart(
  async () => (await import('./SelectableConversationRow')).SelectableConversationRow,
);

const SHOWN_AT_FIRST = 5;

export const projectIcon = ({ location, scene }: ListedProject) =>
  location === 'cloud' ? Cloud : scene === 'short-drama' ? Clapperboard : Book;

const kindLabel = ({ scene, location }: ListedProject) =>
  `${location === 'cloud' ? '云端' : ''}${scene === 'short-drama' ? '短剧剧本项目' : '网文小说项目'}`;

function ProjectMenuItems({ project }: { readonly project: ListedProject }) {
  const { renameProject, openProjectDirectory, exportProjectLog, deleteProject } =
    useConversationStore.getState();
  return (
    <>
      <MenuItem icon={Pencil} onSelect={() => renameProject(project)}>
        重命名
      </MenuItem>
      {projectCapabilities(project.id).localDirectory && (
        <>
          <MenuItem icon={Folder} onSelect={() => void openProjectDirectory(project)}>
            打开文件夹
          </MenuItem>
          <MenuItem icon={FileArchive} onSelect={() => void exportProjectLog(project)}>
            打包项目日志
          </MenuItem>
        </>
      )}
      <MenuSeparator />
      <MenuItem icon={Trash2} isDanger onSelect={() => void deleteProject(project)}>
        删除
      </MenuItem>
    </>
  );
}

function ProjectRow({
  project,
  isCollapsed,
}: {
  readonly project: ListedProject;
  readonly isCollapsed: boolean;
}) {
  const create = useConversationStore((store) => store.createConversationForProject);
  return (
    <ContextMenu
      target={
        <div className={classes('side-row', style.row)}>
          <Icon of={projectIcon(project)} label={kindLabel(project)} />
          <button
            type="button"
            className={style.target}
            title={project.name}
            aria-expanded={!isCollapsed}
            tabIndex={-1}
            onClick={() => useCollapsedProjects.getState().fold(project.id)}
          >
            <PathName path={project.name} />
          </button>
          <span className={style.actions}>
            <Menu trigger={<IconButton isSmall icon={Ellipsis} title="项目操作" tabIndex={-1} />}>
              <ProjectMenuItems project={project} />
            </Menu>
            <IconButton
              isSmall
              icon={Plus}
              title="新建对话"
              aria-label={`在${project.name}中新建对话`}
              tabIndex={-1}
              onClick={() => create(project)}
            />
          </span>
        </div>
      }
    >
      <ProjectMenuItems project={project} />
    </ContextMenu>
  );
}

export const pairKey = (projectId: string, conversationId: string) =>
  `${projectId}\0${conversationId}`;

export type Picking = (picked: ReadonlySet<string> | undefined) => ReadonlySet<string> | undefined;

/** A work with its conversations, of which the first few are shown. */
export const ProjectSection = memo(function ProjectSection({
  project,
  conversations,
  now,
  picked,
  onPick,
}: {
  readonly project: ListedProject;
  readonly conversations: readonly ConversationRecord[];
  readonly now: number;
  /** What is picked to be deleted, while the author is picking. */
  readonly picked: ReadonlySet<string> | undefined;
  readonly onPick: (change: Picking) => void;
}) {
  const { createConversationForProject } = useConversationStore.getState();
  const isCollapsed = useCollapsedProjects(({ ids }) => ids.has(project.id));
  const [isExpanded, setIsExpanded] = useState(false);
  const openId = useWorkspaceStore(({ selectedProjectId, selectedConversationId }) =>
    isExpanded && selectedProjectId === project.id ? selectedConversationId : null,
  );
  const shown = isExpanded ? conversations : conversations.slice(0, SHOWN_AT_FIRST);
  const hasMore = conversations.length > SHOWN_AT_FIRST;
  const rows = isCollapsed ? 0 : Math.max(1, shown.length) + Number(hasMore);
  const renderConversation = (conversation: ConversationRecord) => {
    const key = pairKey(project.id, conversation.id);
    const row = (
      <ConversationRow
        key={conversation.id}
        project={project}
        conversation={conversation}
        now={now}
      />
    );
    if (!picked) return row;
    return (
      <Suspense key={conversation.id} fallback={row}>
        <SelectableConversationRow
          conversation={conversation}
          isSelected={picked.has(key)}
          onChange={(isIn) => onPick((before) => before && withMember(before, key, isIn))}
        />
      </Suspense>
    );
  };
  return (
    <section
      className={classes('side-project', style.project)}
      style={{ '--rows': rows } as CSSProperties}
    >
      <ProjectRow project={project} isCollapsed={isCollapsed} />
      <div className={style.conversations} data-open={!isCollapsed} inert={isCollapsed}>
        <div>
          {isExpanded ? (
            <LongList
              rows={conversations}
              keyOf={({ id }) => id}
              kept={conversations.findIndex(({ id }) => id === openId)}
            >
              {renderConversation}
            </LongList>
          ) : (
            shown.map(renderConversation)
          )}
          {conversations.length === 0 && (
            // A work in which nothing was said yet is entered here.
            <button
              type="button"
              className="side-row side-sub faint"
              title="新建对话"
              tabIndex={-1}
              onClick={() => createConversationForProject(project)}
            >
              暂无对话
            </button>
          )}
          {hasMore && (
            <button
              type="button"
              className="side-row side-sub faint"
              aria-expanded={isExpanded}
              tabIndex={-1}
              onClick={() => setIsExpanded(!isExpanded)}
            >
              {isExpanded ? '折叠显示' : '展开显示'}
            </button>
          )}
        </div>
      </div>
    </section>
  );
});

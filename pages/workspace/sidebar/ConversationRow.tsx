import { Pencil, Pin, PinOff, Trash2 } from 'lucide-react';
import { memo } from 'react';
import { conversationKey } from '../../../shared/conversationKey';
import type { ConversationRecord } from '../../../shared/records/conversation';
import type { ListedProject } from '../../bridge/projectOperations';
import { projectCapabilities } from '../../cloud/cloudIds';
import { classes } from '../../kit/classes';
import { Icon, Spinner } from '../../kit/Icon';
import { ContextMenu, MenuItem, MenuSeparator } from '../../kit/Menu';
import { useConversationStore } from '../../stores/conversationStore';
import { useWorkspaceStore } from '../../stores/workspaceStore';
import { MarqueeTitle } from './MarqueeTitle';
import { relativeTimeParts } from './relativeTime';
import style from './sidebar.module.css';

export interface ConversationRowProps {
  readonly project: ListedProject;
  readonly conversation: ConversationRecord;
  readonly now: number;
}

/** A run in progress, or how long ago something was said; the pin takes the time's place. */
function RowStatus({ project, conversation, now }: ConversationRowProps) {
  const togglePin = useConversationStore((store) => store.toggleConversationPin);
  if (conversation.status === 'running') {
    return (
      <span className="time" role="status" aria-label="运行中">
        <Spinner />
      </span>
    );
  }
  const isPinned = Boolean(conversation.pinnedAt);
  const age = relativeTimeParts(conversation.updatedAt, now);
  const canPin = projectCapabilities(project.id).pinConversations;
  return (
    <span className={classes('time', canPin && style.status)} data-pinned={isPinned}>
      <time>{age && `${age.value} ${age.unit}`}</time>
      {canPin && (
        <button
          type="button"
          title={isPinned ? '取消置顶' : '置顶'}
          aria-pressed={isPinned}
          tabIndex={-1}
          onClick={() => void togglePin(project, conversation)}
        >
          <Icon of={Pin} size={12} />
        </button>
      )}
    </span>
  );
}

export const ConversationRow = memo(function ConversationRow(props: ConversationRowProps) {
  const { project, conversation } = props;
  const { selectConversation, toggleConversationPin, renameConversation, deleteConversation } =
    useConversationStore.getState();
  const key = conversationKey(project.id, conversation.id);
  const isAsking = useConversationStore(({ askUserPendingRunKeys }) =>
    askUserPendingRunKeys.has(key),
  );
  const isUnread = useConversationStore(({ unreadCompletedRunKeys }) =>
    unreadCompletedRunKeys.has(key),
  );
  const isActive = useWorkspaceStore(
    ({ selectedProjectId, selectedConversationId, activePage }) =>
      activePage === 'workspace' &&
      selectedProjectId === project.id &&
      selectedConversationId === conversation.id,
  );
  const isPinned = Boolean(conversation.pinnedAt);
  return (
    <ContextMenu
      target={
        <div className={classes('side-row', 'side-sub', style.row)}>
          <button
            type="button"
            className={style.target}
            aria-current={isActive ? 'page' : undefined}
            tabIndex={-1}
            // Who walks the list by its keys stays in it.
            onClick={({ detail }) => selectConversation(project, conversation.id, detail > 0)}
          >
            <MarqueeTitle title={conversation.title} />
          </button>
          {isAsking && <span className="tag tag-accent">待确认</span>}
          {isUnread && <i className="dot" role="img" aria-label="有新回复" />}
          <RowStatus {...props} />
        </div>
      }
    >
      {projectCapabilities(project.id).pinConversations && (
        <MenuItem
          icon={isPinned ? PinOff : Pin}
          onSelect={() => void toggleConversationPin(project, conversation)}
        >
          {isPinned ? '取消置顶' : '置顶'}
        </MenuItem>
      )}
      <MenuItem icon={Pencil} onSelect={() => renameConversation(project, conversation)}>
        重命名
      </MenuItem>
      <MenuSeparator />
      <MenuItem icon={Trash2} isDanger onSelect={() => deleteConversation(project, conversation)}>
        删除
      </MenuItem>
    </ContextMenu>
  );
});

import { withoutGoalCommand } from '../../../shared/goalCommand';
import type { ConversationRecord } from '../../../shared/records/conversation';
import type { ProjectRecord } from '../../../shared/records/project';
import type { AgentRunInput } from '../../../shared/records/run';
import {
  createConversation,
  ensureConversationPresent,
  listConversations,
} from '../../projects/conversations';
import type { BranchOptions } from './agentRun';

interface ChosenConversation {
  readonly conversation: ConversationRecord;
  /** Tells the author when it is not the one that the message was meant for. */
  readonly warning?: string;
}

const TITLE_LENGTH = 28;

const openHiddenConversation = (
  project: ProjectRecord,
  { title, purpose, ...parent }: BranchOptions,
): Promise<ConversationRecord> =>
  createConversation(project.id, {
    title,
    visibility: 'hidden',
    kind: 'branch',
    branchPurpose: purpose,
    ...parent,
  });

/** Finds the conversation that a message belongs to, or the next best place for it. */
export async function chooseConversation(
  project: ProjectRecord,
  { conversationId, instruction }: Pick<AgentRunInput, 'conversationId' | 'instruction'>,
  branch?: BranchOptions,
): Promise<ChosenConversation> {
  if (branch) return { conversation: await openHiddenConversation(project, branch) };
  const listed = await listConversations(project.id);
  const wanted = conversationId || project.lastConversationId;
  const found = wanted ? listed.find(({ id }) => id === wanted) : listed[0];
  if (found) return { conversation: found };

  const present = wanted ? await ensureConversationPresent(project, wanted) : undefined;
  if (present) {
    // Hidden ones are never listed; any other had lost its place in the index.
    return present.visibility === 'hidden'
      ? { conversation: present }
      : {
          conversation: present,
          warning: `会话 ${wanted} 不在索引中，已从本地消息文件恢复。`,
        };
  }
  const title = [...withoutGoalCommand(instruction.trim())].slice(0, TITLE_LENGTH).join('');
  const conversation = listed[0] ?? (await createConversation(project.id, { title }));
  return {
    conversation,
    warning: wanted && `会话 ${wanted} 未找到，已回退到 ${conversation.id}。`,
  };
}

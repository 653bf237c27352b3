import { randomUUID } from 'node:crypto';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { sortConversations } from '../../shared/conversationOrder';
import type {
  ConversationMessage,
  ConversationRecord,
  CreateConversationInput,
} from '../../shared/records/conversation';
import type { ProjectRecord } from '../../shared/records/project';
import { note } from '../devLog';
import { fileExists } from '../disk/existence';
import { appendJsonLine, readIntactJsonLines, readJsonFile } from '../disk/jsonFiles';
import { removeFolder } from '../disk/onceReleased';
import { changeConversation, changeConversations, readConversations } from './conversationIndex';
import { isPlaceholderTitle, NEW_CONVERSATION_TITLE, titleOfExchange } from './conversationTitle';
import { requirePathSegment } from './projectId';
import { requireProject, touchProject } from './projectStore';
import { runDir } from './runRecords';
import { projectStateRoot } from './stateRoots';

const now = (): string => new Date().toISOString();

export const conversationMessagesPath = ({ id }: ProjectRecord, conversationId: string): string =>
  join(projectStateRoot(id), 'conversations', `${requirePathSegment(conversationId)}.jsonl`);

export async function createConversation(
  projectId: string,
  input: CreateConversationInput = {},
): Promise<ConversationRecord> {
  const project = await requireProject(projectId);
  const { title, visibility = 'visible', updateLastConversation = true, ...lineage } = input;
  const createdAt = now();
  const conversation: ConversationRecord = {
    id: randomUUID(),
    projectId,
    title: title?.trim() || NEW_CONVERSATION_TITLE,
    createdAt,
    updatedAt: createdAt,
    status: 'idle',
    visibility,
    kind: lineage.kind ?? (visibility === 'hidden' ? 'branch' : 'user'),
    parentConversationId: lineage.parentConversationId,
    parentRunId: lineage.parentRunId,
    branchPurpose: lineage.branchPurpose,
  };
  await changeConversations(projectId, (conversations) => [conversation, ...conversations]);
  await writeFile(conversationMessagesPath(project, conversation.id), '', { flag: 'a' });
  if (visibility === 'visible' && updateLastConversation) {
    await touchProject(projectId, { lastConversationId: conversation.id });
  }
  return conversation;
}

export async function listConversations(projectId: string): Promise<ConversationRecord[]> {
  await requireProject(projectId);
  const conversations = await readConversations(projectId);
  return sortConversations(conversations.filter(({ visibility }) => visibility !== 'hidden'));
}

/** A failure whose report has reached the maker says so, though the log was written before. */
async function withFeedback(
  project: ProjectRecord,
  message: ConversationMessage,
): Promise<ConversationMessage> {
  const { failure } = message;
  if (!failure?.runId) return message;
  const receipt = await readJsonFile<{ readonly feedbackId?: string }>(
    join(runDir(project, failure.runId), 'feedback.json'),
  );
  const feedbackId = receipt?.feedbackId;
  if (!feedbackId) return message;
  return { ...message, failure: { ...failure, feedbackStatus: 'submitted', feedbackId } };
}

export async function readConversation(
  projectId: string,
  conversationId: string,
): Promise<ConversationMessage[]> {
  const project = await requireProject(projectId);
  const path = conversationMessagesPath(project, conversationId);
  const messages = await readIntactJsonLines<ConversationMessage>(path);
  return Promise.all(messages.map((message) => withFeedback(project, message)));
}

/** Said now, unless the message tells another time. */
export async function appendConversationMessage(
  project: ProjectRecord,
  conversationId: string,
  said: Partial<ConversationMessage> & Pick<ConversationMessage, 'role' | 'content'>,
): Promise<void> {
  const now = new Date().toISOString();
  const message = { type: 'message', id: randomUUID(), createdAt: now, ...said } as const;
  await appendJsonLine(conversationMessagesPath(project, conversationId), message);
  const { createdAt, role, failure, runId } = message;
  // The message stands in its conversation: whoever heard of a failure would write it once more.
  await changeConversation(project.id, conversationId, ({ status, lastRunId }) => ({
    updatedAt: createdAt,
    status: failure ? 'failed' : role === 'assistant' ? 'idle' : status,
    lastRunId: runId ?? lastRunId,
  })).catch((error) =>
    note({ scope: 'conversations', message: String(error), level: 'error', projectId: project.id }),
  );
}

/** The conversation, brought back when only its messages are left; none when there is neither. */
export async function ensureConversationPresent(
  project: ProjectRecord,
  conversationId: string,
): Promise<ConversationRecord | undefined> {
  const log = conversationMessagesPath(project, conversationId);
  const isMeant = ({ id }: ConversationRecord) => id === conversationId;
  const conversations = await changeConversations(project.id, async (entries) => {
    if (entries.some(isMeant) || !(await fileExists(log))) return entries;
    const createdAt = now();
    const recovered: ConversationRecord = {
      id: conversationId,
      projectId: project.id,
      title: '恢复的对话',
      createdAt,
      updatedAt: createdAt,
      status: 'idle',
    };
    return [recovered, ...entries];
  });
  return conversations.find(isMeant);
}

export async function renameConversation(
  projectId: string,
  conversationId: string,
  title: string,
): Promise<void> {
  await requireProject(projectId);
  await changeConversation(projectId, conversationId, (conversation) => ({
    title: title.trim() || conversation.title,
    updatedAt: now(),
  }));
}

export async function toggleConversationPin(
  projectId: string,
  conversationId: string,
  pinned: boolean,
): Promise<ConversationRecord> {
  await requireProject(projectId);
  const pinnedAt = pinned ? now() : undefined;
  const changed = await changeConversation(projectId, conversationId, () => ({ pinnedAt }));
  if (!changed) throw new Error(`Conversation not found: ${conversationId}`);
  return changed;
}

/** Takes the messages and prepared pictures along; runs and their results stay. */
export async function deleteConversation(projectId: string, conversationId: string): Promise<void> {
  const project = await requireProject(projectId);
  const log = conversationMessagesPath(project, conversationId);
  const media = join(projectStateRoot(projectId), 'media', conversationId);
  await changeConversations(projectId, (conversations) =>
    conversations.filter(({ id }) => id !== conversationId),
  );
  await Promise.all([log, media].map(removeFolder));
}

/** Names a conversation after its first exchange, unless the author did. */
export async function autoRenameConversationAfterFirstRun(
  project: ProjectRecord,
  conversationId: string,
  instruction: string,
  reply: string,
): Promise<void> {
  const log = conversationMessagesPath(project, conversationId);
  const title = titleOfExchange(instruction, reply);
  const mayName = ({ id, visibility, title: present }: ConversationRecord) =>
    id === conversationId && visibility !== 'hidden' && isPlaceholderTitle(present);
  await changeConversations(project.id, async (conversations) => {
    if (!conversations.some((each) => mayName(each) && each.title !== title)) return conversations;
    const roles = (await readIntactJsonLines<ConversationMessage>(log)).map(({ role }) => role);
    if (roles.toSorted().join() !== 'assistant,user') return conversations;
    return conversations.map((each) =>
      mayName(each) ? { ...each, title, updatedAt: now() } : each,
    );
  });
}

import { join, resolve } from 'node:path';
import { conversationQueueChannels } from '../../../bridge/channels/agent';
import type { Served } from '../../../bridge/contract';
import { editKey } from '../../../shared/messageQueue';
import type { DesktopAuthState } from '../../../shared/records/account';
import type {
  ConversationQueueCommand,
  ConversationQueueSnapshot,
  QueuedMessage,
} from '../../../shared/records/messageQueue';
import type { ProjectRecord } from '../../../shared/records/project';
import type { AgentRunInput, RunCancellation, RunReference } from '../../../shared/records/run';
import { getDesktopAuthState } from '../../auth/authService';
import { everyPage, type Page, pushToAll } from '../../channels';
import { desktop } from '../../desktop/port';
import { fileExists } from '../../disk/existence';
import { readJsonToChange, writeJsonFileAtomically } from '../../disk/jsonFiles';
import { reachFolder } from '../../disk/reachFolder';
import { draftHandlers } from '../../projects/drafts';
import { readProject } from '../../projects/projectStore';
import { listFiles } from '../../workspace/fileListing';
import { cancelAgentRun, handleDesktopAuthStateChange } from '../activeRuns';
import { endLeftoverAgents } from '../run/leftoverAgents';
import { endRunsWithoutPage, runsWithoutPage } from '../run/runsWithoutPage';
import { startAgentRun } from '../run/startAgentRun';
import { ConversationQueue } from './conversationQueue';
import { hasConversation, keepInConversation, keepKilled } from './keptMessages';
import { findMessage, queueOf, runningMessages, unfinishedOfOthers } from './queueState';

const queueFile = () => join(desktop.app.getPath('userData'), 'conversation-message-queue.json');

const conversationQueue = new ConversationQueue({
  read: async () => {
    // A message may count as interrupted only when nobody works on it any more.
    await endLeftoverAgents();
    const state = await readJsonToChange(queueFile(), '待发消息队列', (value) => value);
    for (const message of runningMessages(state)) await keepKilled(message);
    return state;
  },
  write: (state) => writeJsonFileAtomically(queueFile(), state),
  changed: () => pushToAll(conversationQueueChannels.onConversationQueueChange, undefined),
  isRewritten: async (message) => {
    const edits = await draftHandlers.readDrafts(message.input.projectId, 'edits').catch(() => []);
    return edits.some(({ name }) => name === editKey(message));
  },
});

async function currentOwner(): Promise<string> {
  const state = await getDesktopAuthState();
  if (state.status !== 'signed-in') throw new Error('请先登录后再使用消息队列');
  return state.user.id;
}

const findQueued = (owner: string, id: string): Promise<QueuedMessage | undefined> =>
  conversationQueue.look((state) => findMessage(queueOf(state, owner), id));

/** The files that an edited message may name. */
async function pathsForEdit(owner: string, id: string): Promise<string[]> {
  const message = await findQueued(owner, id);
  const files = message ? await listFiles(message.input.projectId, '', false, true) : [];
  return files.map(({ path }) => path);
}

/** What has left the composer and is not in the conversation yet must not go with its entry. */
async function keepInterrupted(owner: string, id: string): Promise<void> {
  const message = await findQueued(owner, id);
  if (message?.status === 'interrupted') await keepInConversation(message);
}

/**
 * Another account has gone on with the conversation: to send again what had come to no good end there would do
 * it, and pay for it, a second time.
 */
async function passOthers(owner: string, input: AgentRunInput): Promise<void> {
  const unfinished = await conversationQueue.look((state) =>
    unfinishedOfOthers(state, owner, input),
  );
  for (const { owner: other, message } of unfinished) {
    await keepInConversation(message);
    await conversationQueue.command(other, { type: 'remove', id: message.id });
  }
}

async function conversationQueueCommand(
  command: ConversationQueueCommand,
): Promise<ConversationQueueSnapshot> {
  const owner = await currentOwner();
  if (command.expectedOwnerId && command.expectedOwnerId !== owner) {
    throw new Error('登录账号已变化，请重新发送');
  }
  if (command.type === 'enqueue') {
    const { projectId, conversationId } = command.input;
    if (!(await hasConversation(projectId, conversationId))) throw new Error('目标对话已不存在');
    if (command.insteadOf) await keepInterrupted(owner, command.insteadOf);
  }
  if (command.type === 'remove') await keepInterrupted(owner, command.id);
  const paths = command.type === 'edit' ? await pathsForEdit(owner, command.id) : [];
  const snapshot = await conversationQueue.command(owner, command, paths);
  return { ...snapshot, scheduled: runsWithoutPage() };
}

const ON_DISK: readonly RunReference['kind'][] = ['file', 'directory', 'image', 'external-file'];

/** Answers those that are there. What only looked like a file may be missing. */
async function presentReferences(
  references: readonly RunReference[],
  { folderPath }: ProjectRecord,
): Promise<RunReference[]> {
  if (references.length > 0) await reachFolder(folderPath);
  const present: RunReference[] = [];
  for (const reference of references) {
    const { kind, path, label, isGuess } = reference;
    const isMissing =
      path !== undefined &&
      ON_DISK.includes(kind) &&
      !(await fileExists(resolve(folderPath, path)));
    if (!isMissing) present.push(reference);
    else if (!isGuess) throw new Error(`引用文件已不存在：${label}`);
  }
  return present;
}

/** Much may have happened since the message was sent. Answers it as it can be carried out now. */
async function checkMessage(owner: string, input: AgentRunInput): Promise<AgentRunInput> {
  if ((await currentOwner()) !== owner) throw new Error('登录账号已变化，队列已暂停');
  const project = await readProject(input.projectId);
  if (!project || !(await hasConversation(project.id, input.conversationId))) {
    throw new Error('目标项目或对话已不存在');
  }
  return { ...input, references: await presentReferences(input.references, project) };
}

export const conversationQueueHandlers: Served<typeof conversationQueueChannels, Page> = {
  conversationQueueCommand,
  runQueuedMessage: async (id) => {
    const owner = await currentOwner();
    return conversationQueue.run(owner, id, async (input, sentAt, isAwaited) => {
      const runId = input.clientRunId ?? id;
      try {
        // Its window may be closed and opened again before the run has ended.
        const artifact = await startAgentRun(await checkMessage(owner, input), everyPage, {
          isCancelled: () => conversationQueue.isCancelled(runId),
          expectedOwnerId: owner,
          sentAt,
          isAwaited,
        });
        if (!artifact.failure) await passOthers(owner, input).catch(() => {});
        return artifact;
      } catch (error) {
        // Also a message that never became a run stands in its conversation, with the reason. The page tells that,
        // whether it can be stored or not.
        const refused = { id: runId, createdAt: new Date().toISOString(), input };
        await keepInConversation(refused, error).catch(() => {});
        throw error;
      }
    });
  },
};

/** Stops a run, or keeps a message that only waits from becoming one. */
export async function cancelQueuedAgentRun(runId: string): Promise<RunCancellation> {
  const [isQueued, cancellation] = await Promise.all([
    conversationQueue.cancelRun(runId),
    cancelAgentRun(runId),
  ]);
  return isQueued ? { cancelled: true, runId } : cancellation;
}

/** Comes before the deletion of a conversation or a whole project: none of its runs survives it. */
export async function discardConversationQueue(
  projectId: string,
  conversationId?: string,
): Promise<void> {
  await Promise.all([
    conversationQueue.discard(projectId, conversationId, cancelAgentRun),
    endRunsWithoutPage(projectId, conversationId),
  ]);
}

let lastUserId: string | undefined;

/** Another account, or none, must find nothing at work and nothing that starts by itself. */
export async function handleAccountChange(state: DesktopAuthState): Promise<void> {
  const userId = state.status === 'signed-in' ? state.user.id : undefined;
  const mayGoOn = userId !== undefined && userId === (lastUserId ?? userId);
  lastUserId = userId;
  await Promise.all([
    handleDesktopAuthStateChange(state),
    mayGoOn || conversationQueue.pauseAll('登录状态已变化，请登录后恢复队列'),
  ]);
}

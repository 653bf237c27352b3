import { openQuestions } from '../../../shared/isAsking';
import type { QueuedMessage } from '../../../shared/records/messageQueue';
import type { ProjectRecord } from '../../../shared/records/project';
import type { AgentRunInput } from '../../../shared/records/run';
import { conversationFailureFrom, formatFailureContent } from '../../../shared/runFailure';
import { endsRun } from '../../../shared/runReply';
import { removeFolder } from '../../disk/onceReleased';
import { stripProjectSiteFragment } from '../../projects/archive/replyBlocks';
import {
  appendConversationMessage,
  listConversations,
  readConversation,
} from '../../projects/conversations';
import { requireProject } from '../../projects/projectStore';
import { filesBefore, readRunEvents } from '../../projects/runRecords';
import { writeInSpareRoom } from '../../projects/spareRoom';
import { RunCancelledError } from '../activeRuns';
import { describeFailure } from '../run/badEnd';
import { changesOfKilledRun } from '../run/runChanges';
import { readSpokenReply } from '../run/spokenReply';
import { buildAbortFailureContent } from '../run/stoppedReply';
import { textForAuthor } from '../textForAuthor';

type SentMessage = Pick<QueuedMessage, 'id' | 'createdAt' | 'input'>;

/** What a run that was killed, or never began, had said and written, and why it came to its end. */
async function tellEnd(
  project: ProjectRecord,
  { conversationId = '', expertName }: AgentRunInput,
  runId: string,
  error: unknown,
): Promise<void> {
  const stopped =
    error instanceof RunCancelledError && buildAbortFailureContent(undefined, '', error.because);
  const failure = conversationFailureFrom(
    runId,
    stopped ? { ...stopped, stage: 'runtime' } : describeFailure(project, error),
  );
  const said = stripProjectSiteFragment(textForAuthor(await readSpokenReply(project, runId)));
  const asked = openQuestions(await readRunEvents(project.id, runId));
  const unfinishedReply = [said, asked].filter(Boolean).join('\n\n');
  const events = await changesOfKilledRun(project, runId).catch(() => []);
  const writtenFiles = events.flatMap(({ changes }) => changes.map(({ path }) => path));
  await writeInSpareRoom(() =>
    appendConversationMessage(project, conversationId, {
      role: 'assistant',
      content: stopped
        ? stopped.content
        : formatFailureContent({ ...failure, writtenFiles, unfinishedReply }),
      expertName,
      runId,
      ...(events.length > 0 && { events }),
      failure,
    }),
  );
}

export const hasConversation = async (projectId: string, conversationId: string | undefined) =>
  (await listConversations(projectId)).some(({ id }) => id === conversationId);

/**
 * A run writes its message and its reply into the conversation. Where it never began, or was killed,
 * they stand in the queue and in the run's folder alone, and would go with the queue's entry: they are
 * written now, with the reason if there is one. A conversation that was deleted meanwhile must not come back.
 */
export async function keepInConversation(
  { id, createdAt, input }: SentMessage,
  error?: unknown,
): Promise<void> {
  const { projectId, conversationId = '', clientRunId: runId = id } = input;
  if (!(await hasConversation(projectId, conversationId).catch(() => false))) return;
  const written = await readConversation(projectId, conversationId);
  const project = await requireProject(projectId);
  if (!written.some((message) => message.runId === runId || message.runId === id)) {
    await appendConversationMessage(project, conversationId, {
      role: 'user',
      createdAt,
      content: input.instruction,
      attachments: input.references,
      runId,
    });
  }
  if (error === undefined) return;
  if (!written.some((message) => endsRun(message, runId))) {
    await tellEnd(project, input, runId, error);
  }
  // Not before it is told. Left there, it would seem to have worked beside later runs.
  await removeFolder(filesBefore(project, runId));
}

const KILLED =
  '任务完成前应用已关闭，本轮没有跑完。已写入的文件会保留，可直接回复「继续」从当前文件状态接着写。';

/** The host has ended in the middle of this message's run. Whatever is wrong with one conversation, the queue must open. */
export const keepKilled = (message: SentMessage): Promise<void> =>
  keepInConversation(message, new Error(KILLED)).catch(() => {});

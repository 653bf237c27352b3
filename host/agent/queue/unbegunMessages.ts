import { randomUUID } from 'node:crypto';
import type { QueuedMessage } from '../../../shared/records/messageQueue';
import { conversationFailureFrom, formatFailureContent } from '../../../shared/runFailure';
import { appendConversationMessage, readConversation } from '../../projects/conversations';
import { requireProject } from '../../projects/projectStore';
import { RunCancelledError } from '../activeRuns';
import { describeFailure } from '../run/badEnd';
import { buildAbortFailureContent } from '../run/stoppedReply';

/**
 * A run writes its message into the conversation when it begins. One that never began has left it in
 * the queue alone, where its author may delete it: it is written now, with the reason if there is one.
 */
export async function keepUnbegunMessage(
  { id, createdAt, input }: Pick<QueuedMessage, 'id' | 'createdAt' | 'input'>,
  error?: unknown,
): Promise<void> {
  const { projectId, conversationId = '', clientRunId: runId = id } = input;
  const written = await readConversation(projectId, conversationId);
  if (written.some((message) => message.runId === runId || message.runId === id)) return;
  const project = await requireProject(projectId);
  await appendConversationMessage(project, conversationId, {
    type: 'message',
    id: randomUUID(),
    role: 'user',
    createdAt,
    content: input.instruction,
    attachments: input.references,
    runId,
  });
  if (error === undefined) return;
  const stopped = error instanceof RunCancelledError && buildAbortFailureContent(undefined, '');
  const failure = conversationFailureFrom(
    runId,
    stopped ? { ...stopped, stage: 'runtime' } : describeFailure(project, error),
  );
  await appendConversationMessage(project, conversationId, {
    type: 'message',
    id: randomUUID(),
    role: 'assistant',
    createdAt: new Date().toISOString(),
    content: stopped ? stopped.content : formatFailureContent(failure),
    runId,
    failure,
  });
}

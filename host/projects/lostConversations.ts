import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { mapWithConcurrency } from '../../shared/concurrency';
import { isFilledText } from '../../shared/jsonValues';
import type { ConversationMessage, ConversationRecord } from '../../shared/records/conversation';
import type { RunArtifact } from '../../shared/records/run';
import { newestFirst } from '../../shared/sorting';
import { readIntactJsonLines } from '../disk/jsonFiles';
import { titleOfExchange } from './conversationTitle';
import { readProjectArtifacts } from './runRecords';
import { projectStateRoot } from './stateRoots';

const LOGS_AT_ONCE = 4;
const LOG = /\.jsonl$/;

/** A conversation as its messages tell of it; none without any. */
export function describeConversation(
  { id, projectId }: Pick<ConversationRecord, 'id' | 'projectId'>,
  messages: readonly ConversationMessage[],
  branches: ReadonlyMap<string, RunArtifact>,
): ConversationRecord | undefined {
  const dated = messages.filter(({ createdAt }) => isFilledText(createdAt));
  const [first] = dated;
  const last = dated.at(-1);
  if (!first || !last) return undefined;
  const textOf = (role: string) => dated.find((message) => message.role === role)?.content ?? '';
  const lastRunId = dated.findLast(({ runId }) => runId)?.runId;
  const branch = dated.flatMap(({ runId = '' }) => branches.get(runId) ?? []).at(0);
  return {
    id,
    projectId,
    title: titleOfExchange(textOf('user'), textOf('assistant')),
    createdAt: first.createdAt,
    updatedAt: last.createdAt,
    status: last.failure ? 'failed' : 'idle',
    ...(branch && {
      visibility: 'hidden',
      kind: 'branch',
      parentRunId: branch.parentRunId,
      branchPurpose: branch.branchPurpose,
    }),
    ...(lastRunId && { lastRunId }),
  };
}

/** The conversations of a project whose list is lost, found by their messages; the latest stands first. */
export async function findConversations(projectId: string): Promise<readonly ConversationRecord[]> {
  const folder = join(projectStateRoot(projectId), 'conversations');
  const logs = (await readdir(folder).catch(() => [])).filter((name) => LOG.test(name));
  if (logs.length === 0) return [];
  // Only the results of a branch say that its conversation was never meant to be seen.
  const hidden = (await readProjectArtifacts(projectId)).flatMap((artifact) =>
    artifact.visibility === 'hidden' && artifact.runId ? [[artifact.runId, artifact] as const] : [],
  );
  const branches = new Map(hidden);
  const found = await mapWithConcurrency(logs, LOGS_AT_ONCE, async (log) => {
    const messages = await readIntactJsonLines<ConversationMessage>(join(folder, log));
    return describeConversation({ id: log.replace(LOG, ''), projectId }, messages, branches);
  });
  return found
    .filter((conversation) => conversation !== undefined)
    .sort((a, b) => newestFirst(a.createdAt, b.createdAt));
}

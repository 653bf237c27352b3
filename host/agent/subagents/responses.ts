import { isRecord, rawTextOf } from '../../../shared/jsonValues';
import { listFiles } from '../../../shared/runFailure';
import { readJsonFile } from '../../disk/jsonFiles';
import type { BackgroundBranchTask } from '../branches/branchTask';
import { collapsedSummary } from '../branches/branchTexts';
import type { BackgroundBranchResult } from '../branches/runBranches';
import type { SubagentLedgerEntry } from './ledger';

const STILL_RUNNING = '子 Agent 仍在执行，请勿重复派发同一任务。宿主会保留并收割迟到结果。';

const told = (...sentences: readonly string[]) => {
  const message = sentences.filter(Boolean).join('');
  return message ? { message } : {};
};

/** What a job has written before it broke off stands: an agent that has it done anew would pay twice. */
const writtenText = (files: readonly string[]) =>
  files.length > 0 ? `中断时已经写下：${listFiles(files)}。先读一遍，只补还缺的。` : '';

export const errorResponse = (
  requestId: string,
  error = 'subagent_failed',
  writtenFiles: readonly string[] = [],
) => ({ status: 'error', error, requestId, ...told(writtenText(writtenFiles)) });

export const pendingResponse = (
  requestId: string,
  resultPath?: string,
  message = STILL_RUNNING,
) => ({ status: 'pending', requestId, ...(resultPath && { resultPath }), message });

/** A new job under an old key would otherwise pass for done, and one whose helper only announced it for failed. */
const NOT_REPEATED =
  '这是同一 idempotencyKey 先前的结果，没有重新执行。要重做，或这是新的任务，请换一个 idempotencyKey 再派发。';

/** Jobs that nobody names would pass for done beside the others. */
const undoneText = (undone: readonly BackgroundBranchTask[]) =>
  undone.length > 0
    ? `以下任务没有完成，需要的话请再派发：${undone.map(({ title }) => title).join('、')}。`
    : '';

/** What the waiting tool hands the agent when the jobs have ended. */
export function resultResponse(
  requestId: string,
  results: readonly BackgroundBranchResult[],
  undone: readonly BackgroundBranchTask[],
  writtenFiles: readonly string[],
) {
  const described = results.map(({ task, content, resultPath, runId }) => ({
    title: task.title,
    purpose: task.purpose,
    summary: collapsedSummary(content, 800),
    details: content.trim(),
    resultPath,
    runId,
  }));
  const [only] = described;
  const head = { status: 'ok', requestId, ...told(undoneText(undone), writtenText(writtenFiles)) };
  if (described.length === 1) return { ...head, ...only };
  return {
    ...head,
    mode: 'batch',
    count: described.length,
    summary: results
      .map(({ task, content }, i) => `${i + 1}. ${task.title}: ${collapsedSummary(content, 240)}`)
      .join('\n'),
    results: described.map((result, index) => ({ index, ...result })),
  };
}

/** The same for jobs that were done before; what is no longer there is still to come. */
export async function storedResponse(
  requestId: string,
  entries: readonly SubagentLedgerEntry[],
  undone: readonly BackgroundBranchTask[],
) {
  const stored = await Promise.all(
    entries.map(async ({ title, purpose, resultPath = '', runId }) => {
      const result = await readJsonFile(resultPath);
      if (!isRecord(result)) return [];
      const summary = rawTextOf(result.summary);
      return [{ title, purpose, summary, details: rawTextOf(result.details), resultPath, runId }];
    }),
  );
  const results = stored.flat().map((result, index) => ({ index, ...result }));
  const [only] = results;
  if (!only) return pendingResponse(requestId);
  const head = { status: 'ok', requestId, ...told(NOT_REPEATED, undoneText(undone)) };
  return results.length === 1
    ? { ...head, ...only }
    : { ...head, mode: 'batch', count: results.length, results };
}

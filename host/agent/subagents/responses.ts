import { isRecord } from '../../../shared/jsonValues';
import { readJsonFile } from '../../disk/jsonFiles';
import { collapsedSummary } from '../branches/branchTexts';
import type { BackgroundBranchResult } from '../branches/runBranches';
import type { SubagentLedgerEntry } from './ledger';

const STILL_RUNNING = '子 Agent 仍在执行，请勿重复派发同一任务。宿主会保留并收割迟到结果。';

export const errorResponse = (requestId: string, error = 'subagent_failed') => ({
  status: 'error',
  error,
  requestId,
});

export const pendingResponse = (
  requestId: string,
  resultPath?: string,
  message = STILL_RUNNING,
) => ({ status: 'pending', requestId, ...(resultPath && { resultPath }), message });

/** What the waiting tool hands the agent when the jobs have ended. */
export function resultResponse(requestId: string, results: readonly BackgroundBranchResult[]) {
  const described = results.map(({ task, content, resultPath, runId }) => ({
    title: task.title,
    purpose: task.purpose,
    summary: collapsedSummary(content, 800),
    details: content.trim(),
    resultPath,
    runId,
  }));
  const [only] = described;
  if (described.length === 1) return { status: 'ok', requestId, ...only };
  return {
    status: 'ok',
    requestId,
    mode: 'batch',
    count: described.length,
    summary: results
      .map(({ task, content }, i) => `${i + 1}. ${task.title}: ${collapsedSummary(content, 240)}`)
      .join('\n'),
    results: described.map((result, index) => ({ index, ...result })),
  };
}

const textIn = (value: unknown) => (typeof value === 'string' ? value : '');

/** The same for jobs that were done before; what is no longer there is still to come. */
export async function storedResponse(requestId: string, entries: readonly SubagentLedgerEntry[]) {
  const stored = await Promise.all(
    entries.map(async ({ title, purpose, resultPath = '', runId }) => {
      const result = await readJsonFile(resultPath);
      if (!isRecord(result)) return [];
      const summary = textIn(result.summary);
      return [{ title, purpose, summary, details: textIn(result.details), resultPath, runId }];
    }),
  );
  const results = stored.flat().map((result, index) => ({ index, ...result }));
  const [only] = results;
  if (!only) return pendingResponse(requestId);
  return results.length === 1
    ? { status: 'ok', requestId, ...only }
    : { status: 'ok', requestId, mode: 'batch', count: results.length, results };
}

import { createHash } from 'node:crypto';
import { join } from 'node:path';
import { isRecord } from '../../../shared/jsonValues';
import { readJsonFile, writeJsonFileAtomically } from '../../disk/jsonFiles';
import { runDir } from '../../projects/runRecords';
import type { BackgroundBranchTask } from '../branches/branchTask';
import type { BackgroundBranchResult } from '../branches/runBranches';
import type { AgentRun } from '../run/agentRun';

/** What became of one job that the agent has handed out. */
export interface SubagentLedgerEntry {
  readonly key: string;
  readonly status: 'running' | 'completed' | 'failed';
  readonly requestId: string;
  readonly title: string;
  readonly purpose: string;
  readonly resultPath?: string;
  readonly runId?: string;
  readonly updatedAt: string;
}

export type SubagentLedger = Readonly<Record<string, SubagentLedgerEntry>>;

/** A resumed agent may ask again: the same job has the same key. */
export const taskKey = (task: BackgroundBranchTask): string =>
  task.idempotencyKey ??
  `auto:${createHash('sha256')
    .update(`${task.purpose}\n${task.title}\n${task.instruction}`)
    .digest('hex')
    .slice(0, 32)}`;

const ledgerPath = (run: AgentRun) => join(runDir(run.project, run.id), 'subagents', 'index.json');

export async function readLedger(run: AgentRun): Promise<SubagentLedger> {
  const stored = await readJsonFile(ledgerPath(run));
  return isRecord(stored) ? (stored as SubagentLedger) : {};
}

export const writeLedger = (run: AgentRun, ledger: SubagentLedger): Promise<void> =>
  writeJsonFileAtomically(ledgerPath(run), ledger);

const now = () => new Date().toISOString();

/** The jobs as they begin. */
export const begunEntries = (
  tasks: readonly BackgroundBranchTask[],
  requestId: string,
): SubagentLedger =>
  Object.fromEntries(
    tasks.map((task) => {
      const { title, purpose } = task;
      const key = taskKey(task);
      return [key, { key, status: 'running', requestId, title, purpose, updatedAt: now() }];
    }),
  );

/** The same jobs once all have ended: what has brought nothing has failed. */
export function endedEntries(
  begun: SubagentLedger,
  results: readonly BackgroundBranchResult[],
): SubagentLedger {
  const resultOf = new Map(results.map((result) => [taskKey(result.task), result]));
  return Object.fromEntries(
    Object.entries(begun).map(([key, entry]): [string, SubagentLedgerEntry] => {
      const result = resultOf.get(key);
      if (!result) return [key, { ...entry, status: 'failed', updatedAt: now() }];
      const { resultPath, runId } = result;
      return [key, { ...entry, status: 'completed', resultPath, runId, updatedAt: now() }];
    }),
  );
}

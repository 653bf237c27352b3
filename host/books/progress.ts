import { join } from 'node:path';
import type { BatchGate, DeconstructionStatus } from '../../shared/records/deconstruction';
import { activeAgentRuns } from '../agent/activeRuns';
import { isFolder } from '../disk/existence';
import { type BatchCompletionFlag, readBatchFlags } from './batchFlags';
import { detectStage } from './outputStage';
import { readRun } from './runFiles';
import { heldStatus, updateDeconstructionStatus } from './runStatus';

function judge(flags: readonly BatchCompletionFlag[]): BatchGate {
  const count = (status: string) => flags.filter((flag) => flag.status === status).length;
  return {
    passed: count('passed'),
    failed: count('failed'),
    partial: count('partial'),
    blockedBatchIds: flags
      .filter(({ status, batchId }) => (status === 'failed' || status === 'partial') && batchId)
      .map(({ batchId }) => batchId),
  };
}

type Scanned = Required<Pick<DeconstructionStatus, 'completedBatches' | 'gate' | 'stage'>>;

interface Progress {
  readonly scanned: Scanned;
  /** Grows with every batch and every part of the results. */
  readonly steps: number;
}

/** How far a run is, by what its agent has written into the folder of its results. */
export async function readProgress(bookRoot: string, versionDir?: string): Promise<Progress> {
  const results = versionDir && join(bookRoot, versionDir);
  const flags = results ? await readBatchFlags(results) : [];
  const { stage, parts } = results
    ? await detectStage(results)
    : { stage: 'l1' as const, parts: 0 };
  return {
    scanned: { completedBatches: flags.length, gate: judge(flags), stage },
    steps: flags.length + parts,
  };
}

const figuresOf = ({ completedBatches, gate, stage }: Partial<Scanned>) =>
  [
    completedBatches,
    stage,
    gate?.passed ?? 0,
    gate?.failed ?? 0,
    gate?.partial ?? 0,
    gate?.blockedBatchIds.length ?? 0,
  ].join();

/** What each run at work had finished when it was looked at last. */
const finished = new Map<string, number>();

/** A long work may go on as long as it gets somewhere: each step begins its limits anew. */
function renewLimits(runId: string, steps: number): void {
  const run = activeAgentRuns.get(runId);
  if (!run) {
    finished.delete(runId);
    return;
  }
  if (steps > (finished.get(runId) ?? 0)) run.spent = undefined;
  finished.set(runId, steps);
}

/** Keeps how far a run is. When nothing is new, nothing is written. */
export async function scanBatchProgress(runId: string): Promise<DeconstructionStatus | null> {
  return updateDeconstructionStatus(runId, async (status) => {
    const { bookRoot } = status;
    if (!bookRoot || !(await isFolder(bookRoot))) return undefined;
    const run = await readRun(bookRoot, runId);
    const { scanned, steps } = await readProgress(bookRoot, run?.versionDir);
    renewLimits(runId, steps);
    return figuresOf(scanned) === figuresOf(status) ? undefined : scanned;
  }).catch(() => heldStatus(runId) ?? null);
}

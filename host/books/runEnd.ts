import { join } from 'node:path';
import { isActiveDeconstructionPhase } from '../../shared/bookDeconstructionProgress';
import { isRecord, textOf } from '../../shared/jsonValues';
import type {
  DeconstructionStage,
  DeconstructionStatus,
} from '../../shared/records/deconstruction';
import type { RunEvent } from '../../shared/records/runEvent';
import { readJsonFile } from '../disk/jsonFiles';
import { bookDeconFolder } from '../projects/stateRoots';
import { countArtifactFiles } from './artifacts';
import { readAgentFinalMessage } from './finalMessage';
import { scanBatchProgress } from './progress';
import { readRun } from './runFiles';
import { runsAtWork, updateDeconstructionStatus } from './runStatus';

const STAGE_LABELS: Readonly<Record<DeconstructionStage, string>> = {
  l1: 'L1 事实层',
  l2: 'L2 成品层',
  done: '收尾',
};

/** Runs that end with the workbench have not failed, and can be gone on with. */
export function interruptRuns(): void {
  for (const { runId } of runsAtWork()) {
    updateDeconstructionStatus(runId, ({ phase }) =>
      isActiveDeconstructionPhase(phase) ? { interrupted: true } : undefined,
    ).catch(() => {});
  }
}

/** Tells how a run has ended, unless the author or the end of the workbench has stopped it. */
async function finish(
  runId: string,
  explain: (status: DeconstructionStatus) => Promise<Partial<DeconstructionStatus>>,
): Promise<void> {
  await scanBatchProgress(runId);
  await updateDeconstructionStatus(runId, async (status) => {
    if (!isActiveDeconstructionPhase(status.phase) || status.interrupted) return undefined;
    return { phase: status.stage === 'done' ? 'completed' : 'failed', ...(await explain(status)) };
  });
}

/** Whether a run has left anything that an author could read. */
async function hasResults({ runId, bookRoot = '' }: DeconstructionStatus): Promise<boolean> {
  const run = await readRun(bookRoot, runId);
  return !!run?.versionDir && (await countArtifactFiles(join(bookRoot, run.versionDir))) > 0;
}

async function describeEarlyEnd(status: DeconstructionStatus): Promise<string> {
  const { runId } = status;
  const stage = STAGE_LABELS[status.stage ?? 'l1'];
  const passed = status.gate?.passed ?? 0;
  const said = await readAgentFinalMessage(runId);
  const explanation = said ? `拆解说明：${said}` : '本次运行没有留下说明，可查看运行日志排查。';
  const left = (await hasResults(status)) ? '成品还没有写完' : '没有产出可用成品';
  return `本次运行结束时${left}（${passed}/${status.totalBatches} 批通过，停在${stage}）。${explanation}`;
}

/** The agent has said its last word; what counts is what it has written. */
export function finishAfterReply(runId: string, events: readonly RunEvent[]): Promise<void> {
  const warnings = events.flatMap((event) =>
    event.type === 'warning' || event.type === 'error' ? [event.message] : [],
  );
  return finish(runId, async (status) => ({
    ...(warnings.length > 0 && { warnings }),
    ...(status.stage !== 'done' && { error: await describeEarlyEnd(status) }),
  }));
}

/** The reason as the author would read it below a message. */
async function failureReasonOf(runId: string): Promise<string | undefined> {
  const failure = await readJsonFile(join(bookDeconFolder(), 'runs', runId, 'failure.json'));
  return isRecord(failure) ? textOf(failure.failureReason) : undefined;
}

export function finishAfterFailure(runId: string, message: string): Promise<void> {
  return finish(runId, async ({ stage }) => {
    const reason = (await failureReasonOf(runId)) ?? message;
    // Everything was written before the agent broke off.
    return stage === 'done' ? { warnings: [reason] } : { error: reason };
  });
}

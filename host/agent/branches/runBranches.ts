import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { mapWithConcurrency } from '../../../shared/concurrency';
import { skillNamesFromInstruction } from '../../../shared/mentions';
import { messageOf } from '../../../shared/messageOf';
import type { RunArtifact } from '../../../shared/records/run';
import { describeRunFailure } from '../../../shared/runFailure';
import { writeJsonFileAtomically } from '../../disk/jsonFiles';
import { readRunEvents, runDir } from '../../projects/runRecords';
import { ownChangesIn } from '../../workspace/ownChanges';
import { RunCancelledError } from '../activeRuns';
import type { AgentRun } from '../run/agentRun';
import type { BackgroundBranchTask } from './branchTask';
import { buildBackgroundBranchInstruction, collapsedSummary } from './branchTexts';

/** What a side branch has brought, and where it is kept. */
export interface BackgroundBranchResult {
  readonly task: BackgroundBranchTask;
  readonly runId: string;
  readonly content: string;
  readonly resultPath: string;
}

interface BranchWork {
  readonly tasks: readonly BackgroundBranchTask[];
  /** The reply so far. */
  readonly mainContent: string;
  readonly maxConcurrency?: number;
  /** Hears also of the files that were written by then. */
  readonly onTaskError?: (error: unknown, writtenFiles: readonly string[]) => void;
}

/** The author reads it in the run that the branch worked for. */
const reasonOf = (error: unknown): string =>
  (error instanceof RunCancelledError && error.because) || messageOf(error);

async function filesWrittenIn({ project }: AgentRun, runId: string): Promise<readonly string[]> {
  const events = await readRunEvents(project.id, runId).catch(() => []);
  return ownChangesIn(events).map(({ path }) => path);
}

async function writeResult(
  run: AgentRun,
  task: BackgroundBranchTask,
  runId: string,
  outcome: { readonly artifact: RunArtifact } | { readonly error: unknown },
): Promise<string> {
  const path = join(runDir(run.project, run.id), 'subagents', runId, 'result.json');
  const text = 'artifact' in outcome ? outcome.artifact.content.trim() : '';
  await writeJsonFileAtomically(path, {
    status: 'artifact' in outcome ? 'ok' : 'error',
    title: task.title,
    purpose: task.purpose,
    summary: collapsedSummary(text, 800),
    details: text,
    artifacts: [],
    error: 'error' in outcome ? reasonOf(outcome.error) : null,
    runId,
    createdAt: new Date().toISOString(),
  });
  return path;
}

async function runBranch(
  run: AgentRun,
  task: BackgroundBranchTask,
  { mainContent, onTaskError }: BranchWork,
): Promise<BackgroundBranchResult | undefined> {
  const { input, startBranch } = run;
  if (!startBranch) return undefined;
  const runId = randomUUID();
  const isForParent = task.resumeParent === true;
  await run.record({
    type: 'tool',
    name: isForParent ? 'host-subagent' : 'background-agent',
    inputSummary: `${task.title}：${task.reason}`,
    outputSummary: isForParent ? '已启动宿主托管隐藏子 Agent。' : '已启动隐藏支线会话。',
  });
  const skillNames = [...input.skillNames, ...skillNamesFromInstruction(task.instruction)];
  try {
    const artifact = await startBranch(
      {
        ...input,
        conversationId: undefined,
        clientRunId: runId,
        instruction: buildBackgroundBranchInstruction(input.instruction, mainContent, task),
        skillNames: [...new Set(skillNames)],
        outputKind: `background-${task.purpose}`,
      },
      { title: task.title, purpose: task.purpose },
    );
    const resultPath = await writeResult(run, task, runId, { artifact });
    const summary = collapsedSummary(artifact.content);
    await run.record({
      type: 'tool',
      name: isForParent ? 'host-subagent.completed' : 'background-agent',
      inputSummary: `${task.title} · ${runId}`,
      outputSummary: isForParent ? `${summary}\nResult：${resultPath}` : summary,
    });
    return { task, runId, content: artifact.content, resultPath };
  } catch (error) {
    onTaskError?.(error, await filesWrittenIn(run, runId));
    const path = await writeResult(run, task, runId, { error }).catch(() => undefined);
    const { reason } = describeRunFailure({ error: reasonOf(error) });
    const message = `隐藏支线任务「${task.title}」失败：${reason}`;
    await run.record({ type: 'warning', message: path ? `${message}\nResult：${path}` : message });
    return undefined;
  }
}

/** Has jobs done by hidden runs, and answers what those that ended well have brought, in order. */
export async function runBackgroundBranchTasks(
  run: AgentRun,
  work: BranchWork,
): Promise<BackgroundBranchResult[]> {
  const { tasks, maxConcurrency = 1 } = work;
  const results = await mapWithConcurrency(tasks, maxConcurrency, (task) =>
    runBranch(run, task, work),
  );
  return results.filter((result) => result !== undefined);
}

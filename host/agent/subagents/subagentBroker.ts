import { mkdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { isRecord, type JsonRecord, listOf, textOf } from '../../../shared/jsonValues';
import { messageOf } from '../../../shared/messageOf';
import { normalizeRelativeProjectPathForComparison } from '../../../shared/paths';
import { readJsonFile, writeJsonFileAtomically } from '../../disk/jsonFiles';
import { readRunEvents } from '../../projects/runRecords';
import { type BackgroundBranchTask, coerceTasks } from '../branches/branchTask';
import { type BackgroundBranchResult, runBackgroundBranchTasks } from '../branches/runBranches';
import { requestsFolder, responsesFolder } from '../brokers/fileQueue';
import { listJson, removeFile } from '../brokers/hostMarkers';
import { isInsufficientCreditsMessage } from '../insufficientCredits';
import type { AgentRun } from '../run/agentRun';
import { collectParentWrittenProjectPaths } from '../run/changeAttribution';
import { begunEntries, endedEntries, readLedger, taskKey, writeLedger } from './ledger';
import { errorResponse, pendingResponse, resultResponse, storedResponse } from './responses';

const POLL_INTERVAL_MS = 250;
const MOST_TASKS = 3;
const MOST_AT_ONCE = 2;
const OUT_OF_CREDITS = 'insufficient_credits';
const KNOWN_JOB = '该幂等键对应的子 Agent 已在执行或已提交，禁止重复派发。';

interface AskedTasks {
  readonly tasks: readonly BackgroundBranchTask[];
  /** Those beyond what one request may hold. */
  readonly leftOut: readonly BackgroundBranchTask[];
}

function tasksOf(request: JsonRecord): AskedTasks {
  const listed = listOf(request.tasks);
  const asked = listed.length > 0 ? listed : [request];
  return {
    tasks: coerceTasks(asked.slice(0, MOST_TASKS), { resumeParent: true }),
    leftOut: coerceTasks(asked.slice(MOST_TASKS)),
  };
}

function announcement(tasks: readonly BackgroundBranchTask[], requestId: string) {
  const [first] = tasks;
  return tasks.length === 1
    ? {
        inputSummary: `${first?.title} · ${requestId}`,
        outputSummary: '已收到 quenda_subagent_run 工具请求，开始执行隐藏子 Agent。',
      }
    : {
        inputSummary: `${tasks.length} 个 batch 子 Agent · ${requestId}`,
        outputSummary: `已收到 quenda_subagent_run batch 工具请求，开始执行 ${tasks.length} 个隐藏子 Agent。`,
      };
}

/** Jobs at work at once each see all that changes in the folder: what a finished one wrote is no remnant. */
async function withoutFinished(
  { project }: AgentRun,
  files: readonly string[],
  finished: readonly BackgroundBranchResult[],
): Promise<readonly string[]> {
  const events = await Promise.all(
    finished.map(({ runId }) => readRunEvents(project.id, runId).catch(() => [])),
  );
  const theirs = collectParentWrittenProjectPaths(events.flat(), project);
  return files.filter((path) => !theirs.has(normalizeRelativeProjectPathForComparison(path)));
}

/**
 * Has done what the agent hands out in a turn, by hidden runs, one request after the other. It answers
 * only requests of its own turn.
 */
export function startHostManagedSubagentToolBroker(
  run: AgentRun,
  brokerRoot: string,
  parentRunToken: string,
): { stop(): Promise<void> } {
  const requests = requestsFolder(brokerRoot);
  const responses = responsesFolder(brokerRoot);
  const ending = new AbortController();
  let isOutOfCredits = false;

  async function carryOut(requestId: string, { tasks, leftOut }: AskedTasks): Promise<object> {
    const ledger = await readLedger(run);
    const known = tasks
      .flatMap((task) => ledger[taskKey(task)] ?? [])
      .filter(({ status }) => status !== 'failed');
    const without = (done: readonly string[]) => [
      ...tasks.filter((task) => !done.includes(taskKey(task))),
      ...leftOut,
    ];
    if (known.length > 0) {
      const done = known.map(({ key }) => key);
      return known.every(({ status }) => status === 'completed')
        ? storedResponse(requestId, known, without(done))
        : pendingResponse(requestId, known[0]?.resultPath, KNOWN_JOB);
    }
    const begun = begunEntries(tasks, requestId);
    await writeLedger(run, { ...ledger, ...begun });
    await run.record({
      type: 'tool',
      name: 'host-subagent.tool-request',
      ...announcement(tasks, requestId),
    });
    const writtenFiles: string[] = [];
    const results = await runBackgroundBranchTasks(run, {
      tasks,
      mainContent: '',
      maxConcurrency: MOST_AT_ONCE,
      onTaskError: (error, files) => {
        writtenFiles.push(...files);
        if (isInsufficientCreditsMessage(error)) isOutOfCredits = true;
      },
    });
    await writeLedger(run, { ...ledger, ...endedEntries(begun, results) });
    if (results.length > 0) {
      const done = results.map(({ task }) => taskKey(task));
      const remnants = await withoutFinished(run, writtenFiles, results);
      return resultResponse(requestId, results, without(done), remnants);
    }
    return errorResponse(requestId, isOutOfCredits ? OUT_OF_CREDITS : undefined, writtenFiles);
  }

  async function answer(requestId: string, request: JsonRecord): Promise<object> {
    if (isOutOfCredits) return errorResponse(requestId, OUT_OF_CREDITS);
    const asked = tasksOf(request);
    if (asked.tasks.length === 0) return errorResponse(requestId, 'invalid_subagent_request');
    return carryOut(requestId, asked);
  }

  async function handle(name: string): Promise<void> {
    const path = join(requests, name);
    const request = await readJsonFile(path);
    if (!isRecord(request) || request.parentRunToken !== parentRunToken) return;
    const requestId = textOf(request.requestId)?.trim() || basename(name, '.json');
    const response = await answer(requestId, request).catch((error) =>
      errorResponse(requestId, messageOf(error)),
    );
    await writeJsonFileAtomically(join(responses, `${requestId}.json`), response).catch(() => {});
    await removeFile(path);
  }

  async function watch(): Promise<void> {
    await Promise.all([requests, responses].map((folder) => mkdir(folder, { recursive: true })));
    while (!ending.signal.aborted) {
      for (const name of await listJson(requests)) {
        if (ending.signal.aborted) break;
        await handle(name).catch(() => {});
      }
      await pause(POLL_INTERVAL_MS, undefined, { signal: ending.signal }).catch(() => {});
    }
  }

  const watching = watch().catch(() => {});
  return {
    stop: async () => {
      ending.abort();
      await watching;
    },
  };
}

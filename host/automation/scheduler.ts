import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import type { automationChannels } from '../../bridge/channels/agent';
import type { Served } from '../../bridge/contract';
import { inTurn } from '../../shared/inTurn';
import { isRecord, listOf } from '../../shared/jsonValues';
import { skillNamesFromInstruction } from '../../shared/mentions';
import { messageOf } from '../../shared/messageOf';
import type { AutomationSchedule } from '../../shared/records/automation';
import type { RunFailureRecord } from '../../shared/records/run';
import { withoutFileNames } from '../../shared/runFailure';
import { activeAgentRuns, RunCancelledError, STOPPED_FOR_UPDATE } from '../agent/activeRuns';
import { keepKilled } from '../agent/queue/keptMessages';
import { endLeftoverAgents } from '../agent/run/leftoverAgents';
import { mayPass } from '../agent/run/mayPass';
import { normalizeAgentRunInput } from '../agent/run/runInput';
import { runsWithoutPage, runWithoutPage, tellPages } from '../agent/run/runsWithoutPage';
import { startAgentRun } from '../agent/run/startAgentRun';
import { firstDesktopAuthState } from '../auth/authService';
import { everyPage, type Page } from '../channels';
import { DEFAULT_OUTPUT_LANGUAGE } from '../constants';
import { note } from '../devLog';
import { fileExists } from '../disk/existence';
import { readJsonFile, readJsonToChange, writeJsonFileAtomically } from '../disk/jsonFiles';
import { listConversations } from '../projects/conversations';
import { resolveDataRoot } from '../projects/dataRoots';
import { readProject } from '../projects/projectStore';
import { filesBefore, runDir } from '../projects/runRecords';
import {
  addSchedule,
  changedSchedule,
  checkedInput,
  disabledSchedule,
  dueStep,
  localTimeOf,
  skipsAtLaunch,
} from './scheduleRules';

const TICK_MS = 60_000;
const ACCOUNT_PATIENCE_MS = 15_000;

type Schedules = readonly AutomationSchedule[];

const schedulesFile = async () =>
  join((await resolveDataRoot()).root, 'automation', 'schedules.json');

const schedulesIn = (value: unknown): Schedules | null =>
  isRecord(value) && Array.isArray(value.schedules)
    ? listOf(value.schedules).filter(
        (entry): entry is AutomationSchedule => isRecord(entry) && typeof entry.id === 'string',
      )
    : null;

/** Scans, the author's changes and the end of a run take turns: each sees what the last one left. */
const changeSchedules = (change: (schedules: Schedules) => Schedules | Promise<Schedules>) =>
  inTurn('automation', async () => {
    const path = await schedulesFile();
    const before = (await readJsonToChange(path, '自动化规则', schedulesIn)) ?? [];
    const after = await change(before);
    const isSame = after.length === before.length && after.every((one, at) => one === before[at]);
    if (isSame) return after;
    await writeJsonFileAtomically(path, { version: 1, schedules: after });
    tellPages();
    return after;
  });

const now = () => localTimeOf(new Date());

async function findTarget(projectId: string, conversationId: string) {
  const project = await readProject(projectId).catch(() => undefined);
  if (!project) return { missing: '项目不存在' } as const;
  const conversations = await listConversations(project.id);
  if (!conversations.some(({ id }) => id === conversationId))
    return { missing: '对话不存在' } as const;
  return { project };
}

async function checkTarget(projectId: string, conversationId: string): Promise<void> {
  const { missing } = await findTarget(projectId, conversationId);
  if (missing) throw new Error(missing);
}

export const automationHandlers: Served<typeof automationChannels, Page> = {
  listAutomationSchedules: async () => [...(await changeSchedules((schedules) => schedules))],
  async createAutomationSchedule(given) {
    const input = checkedInput(given);
    await checkTarget(input.projectId, input.conversationId);
    const [created] = await changeSchedules((schedules) => addSchedule(schedules, input, now()));
    scan();
    return created as AutomationSchedule;
  },
  async updateAutomationSchedule(id, patch) {
    const find = (schedules: Schedules) => {
      const schedule = schedules.find((one) => one.id === id);
      if (!schedule) throw new Error('规则不存在');
      return schedule;
    };
    const changed = await changeSchedules(async (schedules) => {
      const next = changedSchedule(find(schedules), patch, now());
      const isMoved = patch.projectId !== undefined || patch.conversationId !== undefined;
      if (isMoved) await checkTarget(next.projectId, next.conversationId);
      return schedules.map((schedule) => (schedule.id === id ? next : schedule));
    });
    scan();
    return find(changed);
  },
  async deleteAutomationSchedule(id) {
    await changeSchedules((schedules) => schedules.filter((schedule) => schedule.id !== id));
  },
};

const disable = (id: string, reason: string) =>
  changeSchedules((schedules) =>
    schedules.map((schedule) =>
      schedule.id === id && schedule.enabled ? disabledSchedule(schedule, reason, now()) : schedule,
    ),
  );

let isQuitting = false;

/** Why a run went wrong, in the words that stand in its conversation too. */
async function reasonOf(schedule: AutomationSchedule, runId: string, error: unknown) {
  const message = messageOf(error);
  if (withoutFileNames(message).includes('登录')) return '未登录';
  const project = await readProject(schedule.projectId).catch(() => undefined);
  if (!project) return '项目不存在';
  const failure = await readJsonFile<RunFailureRecord>(
    join(runDir(project, runId), 'failure.json'),
  );
  return failure?.failureReason || message || '任务执行失败';
}

const inputOf = (
  { projectId, conversationId, instruction }: AutomationSchedule,
  clientRunId: string,
) => ({
  projectId,
  conversationId,
  clientRunId,
  instruction,
  language: DEFAULT_OUTPUT_LANGUAGE,
  skillNames: skillNamesFromInstruction(instruction),
  references: [],
  outputKind: 'assistant-response',
});

/** No queue holds the message of a rule whose run was cut off with the last host. */
async function tellKilledRuns(schedules: Schedules): Promise<void> {
  await endLeftoverAgents();
  for (const schedule of schedules) {
    const { projectId, lastRunId: id, updatedAt: createdAt } = schedule;
    const project = id && (await readProject(projectId).catch(() => undefined));
    if (!project || !(await fileExists(filesBefore(project, id)))) continue;
    await keepKilled({ id, createdAt, input: normalizeAgentRunInput(inputOf(schedule, id)) });
  }
}

/** Whether the rule may do better tomorrow. The workbench stops its runs when it is closed or replaced. */
const isPassing = (error: unknown): boolean =>
  isQuitting ||
  mayPass(error) ||
  (error instanceof RunCancelledError && error.because === STOPPED_FOR_UPDATE);

/** A rule whose run begins as soon as that is noted. */
type DueRule = AutomationSchedule & { readonly lastRunId: string };

async function carryOut(schedule: DueRule): Promise<void> {
  const { projectId, conversationId, lastRunId: runId } = schedule;
  try {
    await runWithoutPage({ runId, projectId, conversationId }, (isCancelled) =>
      startAgentRun(inputOf(schedule, runId), everyPage, { isCancelled, sentAt: null }),
    );
  } catch (error) {
    if (!isPassing(error)) await disable(schedule.id, await reasonOf(schedule, runId, error));
  }
}

/** Answers a rule whose time has come as it stands afterwards, and adds it to those that run now if it does. */
async function fire(schedule: AutomationSchedule, due: DueRule[]): Promise<AutomationSchedule> {
  const time = now();
  const attempt = { ...schedule, lastAttemptOn: time.day, updatedAt: time.at };
  const { missing } = await findTarget(schedule.projectId, schedule.conversationId);
  if (missing) return disabledSchedule(schedule, missing, time);
  const isHere = (run: { readonly projectId: string }) => run.projectId === schedule.projectId;
  // The folder is shared: two runs at once could not be told apart.
  if ([...runsWithoutPage(), ...due].some(isHere)) return attempt;
  // What its author has sent may take days, and the rule has not failed for it.
  if ([...activeAgentRuns.values()].some(isHere)) return schedule;
  const fired = { ...attempt, lastFiredOn: time.day, lastRunId: randomUUID() };
  due.push(fired);
  return fired;
}

const warn = (message: string, error: unknown) =>
  note({ scope: 'automation', level: 'warn', message, data: { reason: String(error) } });

/** Answers the rule as it stands after a look at it. */
async function follow(schedule: AutomationSchedule, due: DueRule[]): Promise<AutomationSchedule> {
  const time = now();
  const step = dueStep(schedule, time);
  if (step === 'wait') return schedule;
  if (step === 'give up') return disabledSchedule(schedule, '当天未排上', time);
  return fire(schedule, due).catch((error) => {
    warn('automation.fire', error);
    return { ...schedule, lastAttemptOn: time.day };
  });
}

async function tick(): Promise<void> {
  const due: DueRule[] = [];
  await changeSchedules(async (schedules) => {
    const after: AutomationSchedule[] = [];
    // One after another: a rule that starts holds back the next one of its work.
    for (const schedule of schedules) after.push(await follow(schedule, due));
    return after;
  });
  // A run of which nothing is noted would come again as soon as it is over, and be paid for each time.
  for (const schedule of due) {
    void carryOut(schedule).catch((error) => warn('automation.run', error));
  }
}

let timer: ReturnType<typeof setInterval> | undefined;

/** A rule that is due this very minute need not wait for the next look. */
function scan(): void {
  if (timer) void tick().catch((error) => warn('automation.scan', error));
}

/** The workbench ends: what it stops with it is no failure of the rules. */
export function stopAutomationScheduler(): void {
  isQuitting = true;
  clearInterval(timer);
  timer = undefined;
}

/** Looks once a minute whether a rule is due, from the moment at which the account is known. */
export async function startAutomationScheduler(): Promise<void> {
  if (timer) return;
  isQuitting = false;
  timer = setInterval(scan, TICK_MS);
  timer.unref();
  await changeSchedules((schedules) => skipsAtLaunch(schedules, now()))
    .then(tellKilledRuns)
    .catch((error) => warn('automation.launch', error));
  // Before that, nobody seems to be signed in.
  await firstDesktopAuthState(ACCOUNT_PATIENCE_MS);
  scan();
}

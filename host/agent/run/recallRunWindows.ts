import type { ConversationRecord } from '../../../shared/records/conversation';
import type { ProjectRecord } from '../../../shared/records/project';
import type { RunEvent } from '../../../shared/records/runEvent';
import { fileExists } from '../../disk/existence';
import { readConversations } from '../../projects/conversationIndex';
import { listStateEntries } from '../../projects/facts/runLedger';
import { filesBefore, readRunEvents } from '../../projects/runRecords';
import { type RunWindow, recallRunWindow } from '../../workspace/runWindows';
import { collectParentWrittenProjectPaths } from './changeAttribution';

/** On the clock of the windows, which begins with this host. */
const momentOf = (at: string): number => Date.parse(at) - performance.timeOrigin;

/** The steps of a run and of those that worked for it, in order. */
async function readSteps(
  { id: projectId }: ProjectRecord,
  runId: string,
  conversations: readonly ConversationRecord[],
): Promise<RunEvent[]> {
  const branches = conversations.flatMap(({ parentRunId, lastRunId }) =>
    parentRunId === runId && lastRunId ? [lastRunId] : [],
  );
  const logs = await Promise.all([runId, ...branches].map((id) => readRunEvents(projectId, id)));
  return logs.flat().sort((a, b) => Date.parse(a.at) - Date.parse(b.at));
}

async function readWindow(
  project: ProjectRecord,
  runId: string,
  wasKilled: boolean,
  conversations: readonly ConversationRecord[],
): Promise<RunWindow | undefined> {
  const steps = await readSteps(project, runId, conversations);
  const begin = steps.find(({ type }) => type === 'accepted');
  if (!begin) return undefined;
  const written = steps.flatMap((step) =>
    [...collectParentWrittenProjectPaths([step], project)].map(
      (path) => [path, momentOf(step.at)] as const,
    ),
  );
  const lastStepAt = momentOf(steps.at(-1)?.at ?? begin.at);
  return {
    projectId: project.id,
    startedAt: momentOf(begin.at),
    lastStepAt,
    // However long its last command had been silent, it was at work until its host ended.
    endedAt: wasKilled ? 0 : lastStepAt,
    steps: new Set(),
    written: new Map(written),
  };
}

/**
 * A new host knows nothing of earlier runs. Where some of them were killed, the records tell who had
 * been at work beside them, and who wrote what.
 */
export async function recallRunWindows(project: ProjectRecord): Promise<void> {
  const { runs } = await listStateEntries(project.id);
  const killed = new Set<string>();
  for (const { name, isFolder } of runs) {
    if (isFolder && (await fileExists(filesBefore(project, name)))) killed.add(name);
  }
  const conversations = await readConversations(project.id);
  let since = Number.POSITIVE_INFINITY;
  for (const runId of killed) {
    const window = await readWindow(project, runId, true, conversations);
    if (!window) continue;
    since = Math.min(since, window.startedAt);
    recallRunWindow(runId, window);
  }
  for (const { name, isFolder, modifiedAt } of runs) {
    if (!isFolder || killed.has(name) || modifiedAt - performance.timeOrigin < since) continue;
    const window = await readWindow(project, name, false, conversations);
    if (window) recallRunWindow(name, window);
  }
}

import type { ProjectRecord } from '../../../shared/records/project';
import { fileExists } from '../../disk/existence';
import { readConversations } from '../../projects/conversationIndex';
import { isRun, listStateEntries } from '../../projects/facts/runLedger';
import { filesBefore, readRunEvents } from '../../projects/runRecords';
import { recallRunWindow } from '../../workspace/runWindows';
import { collectParentWrittenProjectPaths } from './changeAttribution';

/** On the clock of the windows, which begins with this host. */
const momentOf = (time: number): number => time - performance.timeOrigin;

/**
 * A new host knows nothing of earlier runs. Where some of them were killed, the records tell who had
 * been at work beside them, and who wrote what.
 */
export async function recallRunWindows(project: ProjectRecord): Promise<void> {
  const conversations = await readConversations(project.id);
  const { runs } = await listStateEntries(project.id);
  const known = await Promise.all(
    runs.filter(isRun).map(async ({ name, modifiedAt }) => {
      const wasKilled = await fileExists(filesBefore(project, name));
      return { runId: name, wasKilled, lastKnownAt: momentOf(modifiedAt) };
    }),
  );
  let since = Number.POSITIVE_INFINITY;
  // The others count only if they were at work beside one that was killed.
  known.sort((a, b) => Number(b.wasKilled) - Number(a.wasKilled));
  for (const { runId, wasKilled, lastKnownAt } of known) {
    if (!wasKilled && lastKnownAt < since) continue;
    const helpers = conversations.filter(({ parentRunId }) => parentRunId === runId);
    const logs = [runId, ...helpers.flatMap(({ lastRunId = [] }) => lastRunId)];
    const events = await Promise.all(logs.map((id) => readRunEvents(project.id, id)));
    const steps = events.flat().map((step) => ({ step, at: momentOf(Date.parse(step.at)) }));
    if (steps.length === 0) continue;
    steps.sort((a, b) => a.at - b.at);
    const [startedAt = 0, lastStepAt = 0] = [steps[0]?.at, steps.at(-1)?.at];
    if (wasKilled) since = Math.min(since, startedAt);
    recallRunWindow(runId, {
      projectId: project.id,
      startedAt,
      lastStepAt,
      // However long its last command had been silent, it was at work until its host ended.
      endedAt: wasKilled ? 0 : lastStepAt,
      steps: new Map(),
      written: new Map(
        steps.flatMap(({ step, at }) =>
          [...collectParentWrittenProjectPaths([step], project)].map((path) => [path, at]),
        ),
      ),
    });
  }
}

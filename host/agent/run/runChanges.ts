import type { ProjectRecord } from '../../../shared/records/project';
import type { RunEventOf, Untimed } from '../../../shared/records/runEvent';
import { fileExists } from '../../disk/existence';
import { appendRunEvent, filesBefore, readRunEvents } from '../../projects/runRecords';
import { changesSinceKilled, type FollowedFiles } from '../../workspace/fileChanges';
import { generatedImageFiles } from '../../workspace/generatedImages';
import { whoWrote } from '../../workspace/whoWrote';
import type { AgentRun } from './agentRun';
import { attributeProjectFileChanges, type RunChanges } from './changeAttribution';
import { recallRunWindows } from './recallRunWindows';
import { markRun } from './runLatency';

/** None when nothing has changed. */
function eventOf({
  changes,
  unattributedCount,
  unattributedChanges,
}: RunChanges): Untimed<RunEventOf<'file-change'>> | undefined {
  if (unattributedCount > 0) {
    return { type: 'file-change', changes, unattributedCount, unattributedChanges };
  }
  return changes.length > 0 ? { type: 'file-change', changes } : undefined;
}

/** What a run had written when its host was killed, told once. */
export async function changesOfKilledRun(
  project: ProjectRecord,
  runId: string,
): Promise<readonly RunEventOf<'file-change'>[]> {
  const told = (await readRunEvents(project.id, runId)).filter(
    (event) => event.type === 'file-change',
  );
  const place = filesBefore(project, runId);
  if (!(await fileExists(place))) return told;
  await recallRunWindows(project);
  const { known, since, completed } = await changesSinceKilled(project, place);
  const found = eventOf(
    attributeProjectFileChanges([...known, ...since], (change) => ({
      ...whoWrote(project, runId, change.path),
      writtenHash: completed.get(change.path),
      isPartlyUnseen: completed.has(change.path),
      // That may as well be its author's, from another computer, and the agent has never read it.
      ...(since.includes(change) && { isOwn: false, isPartlyUnseen: true }),
    })),
  );
  if (told.length > 0 || !found) return told;
  const event = { ...found, at: new Date().toISOString() };
  // On a full disk there may be room for it in the conversation alone.
  await appendRunEvent(project, runId, event).catch(() => {});
  return [event];
}

/** What the run did to the author's files, as far as it can be told from what others did. */
export async function findChanges(run: AgentRun, files: FollowedFiles): Promise<RunChanges> {
  markRun(run, 'project.change_detection.start');
  const detected = await files.changes();
  const own = attributeProjectFileChanges(detected, ({ path }) => files.whoWrote(path));
  markRun(run, 'project.change_detection.done', {
    kept: own.changes.length,
    detected: detected.length,
    unattributed: own.unattributedCount,
  });
  return own;
}

export async function recordFileChange(run: AgentRun, found: RunChanges): Promise<void> {
  const event = eventOf(found);
  if (event) await run.record(event);
}

export async function recordChanges(run: AgentRun, found: RunChanges): Promise<void> {
  const files = await generatedImageFiles(run.project, found.changes);
  if (files.length > 0) await run.record({ type: 'generated-image', files });
  await recordFileChange(run, found);
}

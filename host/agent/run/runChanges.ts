import { join } from 'node:path';
import type { ProjectFileChange } from '../../../shared/records/file';
import type { ProjectRecord } from '../../../shared/records/project';
import type { RunEventOf, Untimed } from '../../../shared/records/runEvent';
import { COPIES } from '../../projects/removedFiles';
import { appendRunEvent, readRunEvents, runDir } from '../../projects/runRecords';
import { changesSinceKilled, type FollowedFiles } from '../../workspace/fileChanges';
import { generatedImageFiles } from '../../workspace/generatedImages';
import type { AgentRun } from './agentRun';
import { attributeProjectFileChanges, collectParentWrittenProjectPaths } from './changeAttribution';
import { markRun } from './runLatency';
import { hasOverlappingRootRunWindow } from './runWindows';

export interface RunChanges {
  readonly changes: readonly ProjectFileChange[];
  /** Files that changed at the same time, but may be another run's. */
  readonly unattributedCount: number;
}

/** Where the files of a work are kept as they were before a run, while it works. */
export const filesBefore = (project: ProjectRecord, runId: string): string =>
  join(runDir(project, runId), COPIES);

/** What a run had written when its host was killed, told once. */
export async function changesOfKilledRun(
  project: ProjectRecord,
  runId: string,
): Promise<readonly RunEventOf<'file-change'>[]> {
  const told = (await readRunEvents(project.id, runId)).filter(
    (event) => event.type === 'file-change',
  );
  const changes = await changesSinceKilled(project, filesBefore(project, runId));
  if (told.length > 0 || changes.length === 0) return told;
  const event = { type: 'file-change', at: new Date().toISOString(), changes } as const;
  await appendRunEvent(project, runId, event);
  return [event];
}

/** What the run did to the author's files, as far as it can be told from what others did. */
export async function findChanges(run: AgentRun, files: FollowedFiles): Promise<RunChanges> {
  markRun(run, 'project.change_detection.start');
  const detected = await files.changes();
  const own = attributeProjectFileChanges({
    changes: detected,
    writtenPaths: collectParentWrittenProjectPaths(
      [...run.events, ...run.branchEvents],
      run.project,
    ),
    hasOverlappingRun: hasOverlappingRootRunWindow(run.project.id, run.id),
  });
  markRun(run, 'project.change_detection.done', {
    kept: own.changes.length,
    detected: detected.length,
    unattributed: own.unattributedCount,
  });
  return own;
}

export async function recordFileChange(
  run: AgentRun,
  { changes, unattributedCount }: RunChanges,
): Promise<void> {
  if (changes.length + unattributedCount === 0) return;
  const event: Untimed<RunEventOf<'file-change'>> = { type: 'file-change', changes };
  await run.record(unattributedCount > 0 ? { ...event, unattributedCount } : event);
}

export async function recordChanges(run: AgentRun, found: RunChanges): Promise<void> {
  const files = await generatedImageFiles(run.project, found.changes);
  if (files.length > 0) await run.record({ type: 'generated-image', files });
  await recordFileChange(run, found);
}

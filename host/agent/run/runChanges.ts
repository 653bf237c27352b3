import type { ProjectFileChange } from '../../../shared/records/file';
import type { RunEventOf, Untimed } from '../../../shared/records/runEvent';
import type { FollowedFiles } from '../../workspace/fileChanges';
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

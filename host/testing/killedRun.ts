import { expect, vi } from 'vitest';
import type { ProjectRecord } from '../../shared/records/project';
import { filesBefore } from '../projects/runRecords';
import { followProjectFiles } from '../workspace/fileChanges';
import { readKeptTexts } from '../workspace/keptTexts';
import { beginRootRunWindow, endRootRunWindow } from '../workspace/runWindows';
import { changeSteps } from '../workspace/whoWrote';

/** Leaves behind what a run does whose host is killed right after its first step. */
export async function killAfterStep(
  project: ProjectRecord,
  runId: string,
  step: () => Promise<unknown>,
): Promise<void> {
  const place = filesBefore(project, runId);
  beginRootRunWindow(project.id, runId);
  await followProjectFiles(project, place, runId);
  await changeSteps(project, runId, (steps) => steps.set('x', undefined));
  await step();
  await changeSteps(project, runId, (steps) => steps.clear());
  await vi.waitFor(async () => expect((await readKeptTexts(place))?.isOpen).toBe(false));
  endRootRunWindow(runId);
}

import { countNovel, type ProjectOverview } from '../../../lib/facts/overview';
import { beijingDateOf } from '../../../shared/calendar';
import type { ProjectRecord } from '../../../shared/records/project';
import { isReachable } from '../../disk/reachFolder';
import { readSceneDefinition } from '../archive/sceneFile';
import { readDailySnapshot } from './dailySnapshot';
import { scanProjectFolder, textsOf } from './folderScan';
import { listStateEntries, readRecordedActivity, readRunLedger } from './runLedger';
import { storeCount } from './storeCount';

/** Counts the whole work anew and writes the day's entry and the facts record. */
export async function computeProjectOverview(
  project: ProjectRecord,
  now: Date,
): Promise<ProjectOverview> {
  const { id, folderPath, scene: sceneId } = project;
  const { days, milestones: reached = [] } = await readDailySnapshot(id);
  const [scene, files, entries] = await Promise.all([
    readSceneDefinition(folderPath, undefined, sceneId),
    scanProjectFolder(folderPath),
    listStateEntries(id),
  ]);
  const { overview, changedToday } = await countNovel(
    {
      project,
      scene,
      files,
      read: textsOf(folderPath),
      days,
      milestones: reached,
      ledger: await readRunLedger(entries, beijingDateOf(now)),
      records: readRecordedActivity(entries),
    },
    now,
  );
  // While its disk is away a work counts as empty: the numbers of the last count stay.
  if (!(await isReachable(folderPath))) return overview;
  const { milestones } = overview.recent;
  await storeCount(project, overview, changedToday, { days, milestones });
  return overview;
}

import { upsertDailyEntry } from '../../../lib/facts/dayTable';
import { dailyEntryOf } from '../../../lib/facts/factsRecord';
import type { ProjectOverview } from '../../../lib/facts/overview';
import type { ProjectRecord } from '../../../shared/records/project';
import { type DailySnapshot, writeDailySnapshot } from './dailySnapshot';
import { writeProjectFacts } from './factsFile';

/** Writes what a count of a novel found: the day's entry, then what every overview screen reads. */
export async function storeCount(
  { id, scene }: ProjectRecord,
  overview: ProjectOverview,
  changedFiles: number,
  { days, milestones }: Pick<DailySnapshot, 'days' | 'milestones'>,
): Promise<void> {
  const entry = dailyEntryOf(overview, changedFiles);
  await writeDailySnapshot({ projectId: id, days: upsertDailyEntry(days, entry), milestones });
  await writeProjectFacts(overview, scene);
}

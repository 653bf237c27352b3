import { join } from 'node:path';
import type { DailyEntry } from '../../../lib/facts/dayTable';
import { isRecord } from '../../../shared/jsonValues';
import type { Milestone } from '../../../shared/milestones';
import { readJsonToChange, writeJsonFileAtomically } from '../../disk/jsonFiles';
import { projectStateRoot } from '../stateRoots';

export interface DailySnapshot {
  readonly projectId: string;
  /** One entry a day, oldest first. */
  readonly days: readonly DailyEntry[];
  /** Absent when the file has none: an empty list says that none was reached. */
  readonly milestones?: readonly Milestone[];
}

const isEntry = (value: unknown): value is DailyEntry =>
  isRecord(value) && typeof value.date === 'string' && Number.isFinite(value.words);

const isMilestone = (value: unknown): value is Milestone =>
  isRecord(value) &&
  ['chapters', 'words', 'volume'].includes(value.kind as string) &&
  typeof value.label === 'string' &&
  typeof value.date === 'string';

export const dailySnapshotPath = (projectId: string): string =>
  join(projectStateRoot(projectId), 'metrics', 'daily.json');

const readSnapshot = (value: unknown): Omit<DailySnapshot, 'projectId'> | null => {
  if (!isRecord(value) || !Array.isArray(value.days)) return null;
  const { days, milestones } = value;
  return {
    days: days.filter(isEntry),
    ...(Array.isArray(milestones) && { milestones: milestones.filter(isMilestone) }),
  };
};

/** The history of the work's days, which the next count writes back with its own day in it. */
export async function readDailySnapshot(projectId: string): Promise<DailySnapshot> {
  const stored = await readJsonToChange(dailySnapshotPath(projectId), '每日字数', readSnapshot);
  return { projectId, days: [], ...stored };
}

/** A write that fails leaves the file as it was; the next count writes again. */
export const writeDailySnapshot = (snapshot: DailySnapshot): Promise<void> =>
  writeJsonFileAtomically(dailySnapshotPath(snapshot.projectId), snapshot).catch(() => {});

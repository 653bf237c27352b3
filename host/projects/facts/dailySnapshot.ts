import { join } from 'node:path';
import { byDate, type DailyEntry } from '../../../lib/facts/dayTable';
import { beijingDateOf } from '../../../shared/calendar';
import { inTurn } from '../../../shared/inTurn';
import { isRecord } from '../../../shared/jsonValues';
import type { Milestone } from '../../../shared/milestones';
import { readJsonToChange, writeJsonFileAtomically } from '../../disk/jsonFiles';
import { requireProject } from '../projectStore';
import { projectStateRoot } from '../stateRoots';
import { factsPath } from './factsFile';
import { scanProjectFolder } from './folderScan';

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

/** The days that have been noted of each work since the program began. */
const noted = new Map<string, Set<string>>();

async function addDays(projectId: string, dates: readonly string[]): Promise<void> {
  const snapshot = await readDailySnapshot(projectId);
  const history = new Map(snapshot.days.map((day) => [day.date, day]));
  const missing = dates.filter((date) => !history.get(date)?.changedFiles);
  if (missing.length === 0) return;
  for (const date of missing) {
    const known = history.get(date);
    history.set(date, { date, words: 0, chapters: 0, runs: 0, ...known, changedFiles: 1 });
  }
  await writeDailySnapshot({ ...snapshot, days: byDate(history.values()) });
}

/** The days that the documents of a work tell of now. */
async function daysOfFiles(projectId: string): Promise<readonly string[]> {
  const { folderPath } = await requireProject(projectId);
  return (await scanProjectFolder(folderPath)).map(({ date }) => date);
}

/**
 * A day of writing counts even if nobody looks at the numbers before its chapter is changed again: whoever changes
 * documents tells when these were written until then, perhaps in another editor or on another computer. The first save of
 * a day looks at all of them, since these others may write over each other. Nobody waits for that, and it takes its turn
 * with those who count.
 */
export function noteWriting(projectId: string, times: readonly number[]): void {
  const today = beijingDateOf(new Date());
  const known = noted.get(projectId) ?? new Set();
  noted.set(projectId, known);
  const isNew = (date: string) => date <= today && !known.has(date);
  const missing = [...new Set(times.map(beijingDateOf))].filter(isNew);
  if (missing.length === 0) return;
  const add = async () => {
    const isFirst = missing.includes(today);
    const others = isFirst ? await daysOfFiles(projectId).catch(() => []) : [];
    await addDays(projectId, [...missing, ...others.filter(isNew)]);
  };
  void inTurn(factsPath(projectId), add).catch(() => {});
  for (const date of missing) known.add(date);
}

import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { ChapterRange, DeconstructionTask } from '../../shared/records/deconstruction';
import { foldersIn, isHiddenName, SOURCE_PACKAGE_DIRS } from './library';

const VERSION_DIR = /^V(\d+)(?:$|-)/;
/** Runs of older versions were named after the moment in which they began. */
const LEGACY_VERSION_DIR_PATTERN = /^task-\d+-[a-z0-9]+(?:$|-)/;

/** As folders and files name a chapter. */
export const chapterNo = (number: number) => String(number).padStart(3, '0');

export const chapterRangeSuffix = ({ from, to }: ChapterRange): string =>
  `-ch${chapterNo(from)}-${chapterNo(to)}`;

/** The folder that the agent of a run writes into, as its skill says. */
export const versionDirOf = ({ taskId, scope }: DeconstructionTask): string =>
  `${taskId}${chapterRangeSuffix(scope)}`;

/** The folders that hold the results of runs. */
export const listVersionDirs = async (bookRoot: string): Promise<string[]> =>
  (await foldersIn(bookRoot)).filter(
    (name) =>
      !isHiddenName(name) &&
      !SOURCE_PACKAGE_DIRS.has(name) &&
      (VERSION_DIR.test(name) || LEGACY_VERSION_DIR_PATTERN.test(name)),
  );

/** The number of a task id or of the folder that is named after it; older folders count as the first. */
export const versionNoOf = (name: string): number => Number(VERSION_DIR.exec(name)?.[1] ?? 1);

const isOfTask = (name: string, taskId: string) => name === taskId || name.startsWith(`${taskId}-`);

/** The folder that the run of a task has made, if it has made one yet. */
export const findVersionDir = async (
  bookRoot: string,
  taskId: string,
): Promise<string | undefined> =>
  (await listVersionDirs(bookRoot)).find((name) => isOfTask(name, taskId));

export async function latestVersionDir(bookRoot: string): Promise<string | undefined> {
  const found = await Promise.all(
    (await listVersionDirs(bookRoot)).map(async (name) => {
      const entry = await stat(join(bookRoot, name)).catch(() => undefined);
      return entry ? [{ name, at: entry.mtimeMs }] : [];
    }),
  );
  return found
    .flat()
    .reduce<{ name: string; at: number } | undefined>(
      (latest, folder) => (latest && latest.at >= folder.at ? latest : folder),
      undefined,
    )?.name;
}

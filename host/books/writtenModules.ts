import { readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isActiveDeconstructionPhase } from '../../shared/bookDeconstructionProgress';
import type { DeconstructionStatus } from '../../shared/records/deconstruction';
import { SIX_MODULE_DIRS } from './outputStage';
import { areAsRead, changedAt } from './readBatches';
import { renumbered } from './renumbering';
import type { DeconstructionConfig, StoredRun } from './runFiles';
import { walkFilled } from './textFiles';
import { versionDirOf, versionNoOf } from './versionDirs';
import { ensureLibraryDirectory, writeLibraryFile } from './writeFailures';

/** What results depend on, besides the chapters themselves. */
const taskOf = (config: DeconstructionConfig): string => {
  const { scope, processingProfile, focusDimensions, qualityOverride } = config;
  return JSON.stringify([
    scope?.from,
    scope?.to,
    processingProfile,
    focusDimensions?.toSorted(),
    qualityOverride,
  ]);
};

const hasBrokenOff = ({ phase, interrupted }: DeconstructionStatus): boolean =>
  phase !== 'completed' && (interrupted === true || !isActiveDeconstructionPhase(phase));

/**
 * Where the last run with the same task has broken off, lays the modules that it had written into the folder of the
 * new one: its agent writes what is missing there. Whoever starts a finished task again wants all of it anew.
 */
export async function takeOverModules(
  bookRoot: string,
  config: DeconstructionConfig,
  runs: readonly StoredRun[],
): Promise<void> {
  const [last] = runs
    .filter((run) => run.config && taskOf(run.config) === taskOf(config))
    .flatMap(({ versionDir, ...run }) => (versionDir ? { ...run, versionDir } : []))
    .sort((a, b) => versionNoOf(b.versionDir) - versionNoOf(a.versionDir));
  if (!last || !hasBrokenOff(last.status)) return;
  const written = join(bookRoot, last.versionDir);
  const paths = (await walkFilled(written, new Set(['_temp'])))
    .filter(({ path, isFolder }) => !isFolder && SIX_MODULE_DIRS.includes(path.split('/')[0] ?? ''))
    .map(({ path }) => path);
  const times = await Promise.all(paths.map((path) => changedAt(join(written, path))));
  if (!(await areAsRead(bookRoot, config.scope, Math.min(...times)))) return;
  const action = '沿用已写成品';
  for (const path of paths) {
    const target = join(bookRoot, versionDirOf(config), path);
    const text = await readFile(join(written, path), 'utf8');
    await ensureLibraryDirectory(dirname(target), action);
    await writeLibraryFile(target, renumbered(text, last.since), action);
  }
}

import { stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isFilledText, isRecord, rawTextOf } from '../../shared/jsonValues';
import type {
  ChapterRange,
  DeconstructionRunInput,
  DeconstructionStatus,
  DeconstructionTask,
} from '../../shared/records/deconstruction';
import { type Renumbering, rangesNow } from '../../shared/renumbering';
import { readJsonFile } from '../disk/jsonFiles';
import { CONFIG_FILE, foldersIn, RUNS_DIR } from './library';
import { readRenumberings } from './renumbering';
import { findVersionDir } from './versionDirs';

/** The contract of one run, which its agent works by. */
export interface DeconstructionConfig extends DeconstructionTask {
  readonly schemaVersion: 1;
  readonly referenceBookId: string;
  readonly book: { readonly name: string; readonly author: string };
  readonly assetIds: readonly string[];
  /** From the id of a file to its short hash. */
  readonly assetFingerprints: Readonly<Record<string, string>>;
  readonly qualityOverride: boolean;
  readonly skillVersions: Readonly<Record<string, string>>;
  /** The folder of the book, below which the run makes its own. */
  readonly outputRoot: string;
  /** What the agent reads in one go, in order. Runs of older versions have planned that themselves. */
  readonly batches?: readonly (ChapterRange & { readonly batchId: string })[];
  /** How many times the chapters of the book had got other numbers before. */
  readonly renumberings?: number;
}

/** A run as its records tell of it. */
export interface StoredRun {
  readonly status: DeconstructionStatus;
  /** Its scope in the numbers that the chapters have now. */
  readonly config?: DeconstructionConfig;
  readonly formerScope?: ChapterRange;
  /** What has become of the chapter numbers that its results name. */
  readonly since: readonly Renumbering[];
  readonly updatedAt: string;
  readonly startedAt?: string;
  /** The name of the folder of its results, once its agent has made it. */
  readonly versionDir?: string;
}

export const runDirOf = (bookRoot: string, runId: string): string =>
  join(bookRoot, RUNS_DIR, runId);

export const runDirFromInput = ({ indexPath }: DeconstructionRunInput, runId: string): string =>
  runDirOf(dirname(indexPath), runId);

export const statusPath = (runDir: string): string => join(runDir, 'status.json');

const timeOf = (path: string): Promise<string | undefined> =>
  stat(path).then(
    ({ mtime }) => mtime.toISOString(),
    () => undefined,
  );

export async function readStatus(runDir: string): Promise<DeconstructionStatus | undefined> {
  const status = await readJsonFile(statusPath(runDir));
  return isRecord(status) && isFilledText(status.runId)
    ? (status as unknown as DeconstructionStatus)
    : undefined;
}

/** A run's scope in the numbers that its chapters have now, and the former one where they have changed. */
function withScopeNow(config: DeconstructionConfig, since: readonly Renumbering[]) {
  const { scope } = config;
  const ranges = scope ? rangesNow(scope, since) : [];
  const [first, last] = [ranges[0], ranges.at(-1)];
  if (!first || !last || (first.from === scope.from && last.to === scope.to)) return { config };
  return {
    config: { ...config, scope: { ...scope, from: first.from, to: last.to } },
    formerScope: { from: scope.from, to: scope.to },
  };
}

/** The contract that a run was started with; runs of older versions may share one. */
async function readConfig(runDir: string): Promise<DeconstructionConfig | undefined> {
  const input = await readJsonFile(join(runDir, 'input.json'));
  if (!isRecord(input)) return undefined;
  // The noted place is an old one once the library has been moved.
  const shared = join(dirname(dirname(runDir)), CONFIG_FILE);
  for (const path of [join(runDir, CONFIG_FILE), rawTextOf(input.configPath), shared]) {
    const config = await readJsonFile(path);
    if (isRecord(config)) return config as unknown as DeconstructionConfig;
  }
  return undefined;
}

export async function readRun(bookRoot: string, runId: string): Promise<StoredRun | undefined> {
  const runDir = runDirOf(bookRoot, runId);
  const status = await readStatus(runDir);
  if (!status) return undefined;
  const [config, renumberings, updatedAt = '', startedAt] = await Promise.all([
    readConfig(runDir),
    readRenumberings(bookRoot),
    timeOf(statusPath(runDir)),
    timeOf(join(runDir, 'input.json')),
  ]);
  const versionDir = config?.taskId && (await findVersionDir(bookRoot, config.taskId));
  const since = renumberings.slice(config?.renumberings ?? 0);
  return {
    status,
    updatedAt,
    since,
    ...(config && withScopeNow(config, since)),
    ...(startedAt && { startedAt }),
    ...(versionDir && { versionDir }),
  };
}

/** All runs of a book whose records can be read, in the order of their folders. */
export async function readRuns(bookRoot: string): Promise<StoredRun[]> {
  const runIds = await foldersIn(join(bookRoot, RUNS_DIR));
  const runs = await Promise.all(runIds.map((runId) => readRun(bookRoot, runId)));
  return runs.filter((run) => run !== undefined);
}

import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { beijingDateOf, beijingHourOf } from '../../../shared/calendar';
import { mapWithConcurrency } from '../../../shared/concurrency';
import type { HourBucket, RecentRun, TodayOverview } from '../../../shared/records/facts';
import type { RunSummary } from '../../../shared/records/run';
import { fileExists, readIntactJsonLines, readJsonFile } from '../../jsonFiles';
import { projectStateRoot } from '../stateRoots';
import { MAX_READ_CONCURRENCY } from './folderScan';

const RECENT_RUNS_LIMIT = 5;
const PROMPT_MAX_LENGTH = 200;

interface RunFolder {
  readonly runId: string;
  readonly path: string;
  readonly modifiedAt: number;
}

interface StoredInput {
  readonly input?: { readonly instruction?: unknown; readonly model?: unknown };
}

interface StoredEvent {
  readonly type?: string;
  readonly at?: string;
  readonly changes?: readonly unknown[];
  readonly unattributedCount?: number;
}

const modifiedAt = async (path: string): Promise<number | undefined> =>
  (await stat(path).catch(() => undefined))?.mtimeMs;

const listEntries = (path: string) => readdir(path, { withFileTypes: true }).catch(() => []);

const runsFolder = (projectId: string) => join(projectStateRoot(projectId), 'runs');
const artifactsFolder = (projectId: string) => join(projectStateRoot(projectId), 'artifacts');

/** Every run folder that can be read, in listing order. */
async function listRunFolders(projectId: string): Promise<RunFolder[]> {
  const folder = runsFolder(projectId);
  const entries = (await listEntries(folder)).filter(
    (entry) => entry.isDirectory() && !entry.name.startsWith('.'),
  );
  const folders = await mapWithConcurrency(entries, MAX_READ_CONCURRENCY, async ({ name }) => {
    const path = join(folder, name);
    const time = await modifiedAt(path);
    return time === undefined ? [] : [{ runId: name, path, modifiedAt: time }];
  });
  return folders.flat();
}

async function readSummary(folder: RunFolder): Promise<RunSummary | undefined> {
  const summary = await readJsonFile<Partial<RunSummary>>(join(folder.path, 'summary.json'));
  const isValid =
    typeof summary?.runId === 'string' &&
    typeof summary.startedAt === 'string' &&
    typeof summary.failed === 'boolean' &&
    typeof summary.changedFiles === 'number' &&
    typeof summary.wordsDelta === 'number';
  return isValid ? (summary as RunSummary) : undefined;
}

const readInput = async (folder: RunFolder) =>
  (await readJsonFile<StoredInput>(join(folder.path, 'input.json')))?.input;

export async function readStateEntryCounts(
  projectId: string,
): Promise<{ readonly runCount: number; readonly artifactCount: number }> {
  const [runs, artifacts] = await Promise.all([
    listEntries(runsFolder(projectId)),
    listEntries(artifactsFolder(projectId)),
  ]);
  const isShown = ({ name }: { readonly name: string }) => !name.startsWith('.');
  return {
    runCount: runs.filter((entry) => entry.isDirectory() && isShown(entry)).length,
    artifactCount: artifacts.filter(
      (entry) => entry.isFile() && isShown(entry) && /\.json$/i.test(entry.name),
    ).length,
  };
}

/** When the records of the project last changed. */
export async function readStateActivityTime(projectId: string): Promise<number | undefined> {
  const folders = [runsFolder(projectId), artifactsFolder(projectId)];
  const times = await Promise.all(
    folders.map(async (folder) =>
      mapWithConcurrency(await listEntries(folder), MAX_READ_CONCURRENCY, ({ name }) =>
        modifiedAt(join(folder, name)),
      ),
    ),
  );
  return latestOf(times.flat());
}

export function latestOf(times: readonly (number | undefined)[]): number | undefined {
  const known = times.filter((time) => time !== undefined);
  return known.length > 0 ? known.reduce((a, b) => Math.max(a, b)) : undefined;
}

export function squashToSingleLine(raw: string, maxLength: number): string {
  const line = raw.replace(/\s+/g, ' ').trim();
  return line.length > maxLength ? `${line.slice(0, maxLength)}…` : line;
}

/** A run without a summary, an old or a stopped one, is read from its events. */
async function readFromEvents(
  folder: RunFolder,
): Promise<Pick<RecentRun, 'startedAt' | 'failed' | 'changedFiles'>> {
  const [events, failed] = await Promise.all([
    readIntactJsonLines<StoredEvent>(join(folder.path, 'events.jsonl')).catch(() => []),
    fileExists(join(folder.path, 'failure.json')),
  ]);
  const accepted = events.find(({ type }) => type === 'accepted');
  return {
    startedAt: accepted?.at ?? new Date(folder.modifiedAt).toISOString(),
    failed,
    changedFiles: events
      .filter(({ type }) => type === 'file-change')
      .reduce(
        (sum, { changes = [], unattributedCount = 0 }) => sum + changes.length + unattributedCount,
        0,
      ),
  };
}

async function readRecentRun(folder: RunFolder): Promise<RecentRun> {
  const [input, summary] = await Promise.all([readInput(folder), readSummary(folder)]);
  const { startedAt, failed, changedFiles } = summary ?? (await readFromEvents(folder));
  const instruction = typeof input?.instruction === 'string' ? input.instruction : '';
  const prompt = squashToSingleLine(instruction, PROMPT_MAX_LENGTH);
  return { runId: folder.runId, startedAt, prompt, failed, changedFiles };
}

export interface RunLedger {
  /** The last few runs, newest first. */
  readonly recentRuns: readonly RecentRun[];
  readonly today: TodayOverview;
  readonly hourBuckets: readonly HourBucket[];
  readonly runCountsByDate: ReadonlyMap<string, number>;
}

/** What the run folders tell. They are listed once, and each summary is read once. */
export async function readRunLedger(projectId: string, today: string): Promise<RunLedger> {
  const folders = await listRunFolders(projectId);
  const summaries = await mapWithConcurrency(folders, MAX_READ_CONCURRENCY, readSummary);
  const newest = [...folders].sort((a, b) => b.modifiedAt - a.modifiedAt);
  const ofToday = folders.flatMap((folder, index) =>
    beijingDateOf(folder.modifiedAt) === today ? [{ folder, summary: summaries[index] }] : [],
  );
  const inputs = await mapWithConcurrency(ofToday, MAX_READ_CONCURRENCY, ({ folder }) =>
    readInput(folder),
  );
  const starts = folders.map((folder, index) => summaries[index]?.startedAt ?? folder.modifiedAt);
  return {
    recentRuns: await mapWithConcurrency(
      newest.slice(0, RECENT_RUNS_LIMIT),
      MAX_READ_CONCURRENCY,
      readRecentRun,
    ),
    today: summarizeToday(
      ofToday.length,
      ofToday.flatMap(({ summary }) => summary ?? []),
      inputs.map((input) => input?.model),
    ),
    ...countStarts(starts),
  };
}

function summarizeToday(
  runs: number,
  summaries: readonly RunSummary[],
  models: readonly unknown[],
): TodayOverview {
  const sumOf = (field: 'durationMs' | 'wordsDelta') =>
    summaries.reduce((sum, summary) => sum + (summary[field] ?? 0), 0);
  const names = models.map((model) => (typeof model === 'string' ? model.trim() : ''));
  return {
    runs,
    ...(summaries.length > 0 && {
      durationMs: sumOf('durationMs'),
      wordsDelta: sumOf('wordsDelta'),
    }),
    idleRuns: summaries.filter(({ changedFiles }) => changedFiles === 0).length,
    models: [...new Set(names.filter(Boolean))],
  };
}

function countStarts(
  starts: readonly (string | number)[],
): Pick<RunLedger, 'hourBuckets' | 'runCountsByDate'> {
  const hours = new Array<number>(24).fill(0);
  const runCountsByDate = new Map<string, number>();
  for (const start of starts) {
    const hour = beijingHourOf(start);
    const date = beijingDateOf(start);
    if (!date) continue;
    hours[hour] = (hours[hour] ?? 0) + 1;
    runCountsByDate.set(date, (runCountsByDate.get(date) ?? 0) + 1);
  }
  return { hourBuckets: hours.map((runs, hour) => ({ hour, runs })), runCountsByDate };
}

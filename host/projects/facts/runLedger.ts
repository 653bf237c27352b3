import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { beijingDateOf, beijingHourOf } from '../../../shared/calendar';
import { mapWithConcurrency } from '../../../shared/concurrency';
import type { HourBucket, RecentRun, TodayOverview } from '../../../shared/records/facts';
import type { RunSummary } from '../../../shared/records/run';
import { fileExists, readIntactJsonLines, readJsonFile } from '../../jsonFiles';
import { readConversations } from '../conversationIndex';
import { projectStateRoot } from '../stateRoots';
import { MAX_READ_CONCURRENCY } from './folderScan';

const RECENT_RUNS_LIMIT = 5;
const PROMPT_MAX_LENGTH = 200;

interface StateEntry {
  readonly name: string;
  readonly path: string;
  readonly isFolder: boolean;
  readonly modifiedAt: number;
}

/** What is recorded of a project, listed once for all that is counted in it. */
export interface StateEntries {
  readonly runs: readonly StateEntry[];
  readonly artifacts: readonly StateEntry[];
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

/** The entries that can be looked at, in listing order. */
async function listEntries(folder: string): Promise<StateEntry[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const found = await mapWithConcurrency(entries, MAX_READ_CONCURRENCY, async (entry) => {
    const path = join(folder, entry.name);
    const details = await stat(path).catch(() => undefined);
    if (!details) return [];
    const isFolder = entry.isDirectory();
    return [{ name: entry.name, path, isFolder, modifiedAt: details.mtimeMs }];
  });
  return found.flat();
}

export async function listStateEntries(projectId: string): Promise<StateEntries> {
  const root = projectStateRoot(projectId);
  const [runs, artifacts, conversations] = await Promise.all([
    listEntries(join(root, 'runs')),
    listEntries(join(root, 'artifacts')),
    readConversations(projectId).catch(() => []),
  ]);
  // What the agent's helpers did is part of the run that asked for them.
  const hidden = new Set(
    conversations.filter(({ visibility }) => visibility === 'hidden').map((one) => one.lastRunId),
  );
  return { runs: runs.filter(({ name }) => !hidden.has(name)), artifacts };
}

const isRun = ({ name, isFolder }: StateEntry) => isFolder && !name.startsWith('.');
const isArtifact = ({ name, isFolder }: StateEntry) =>
  !isFolder && !name.startsWith('.') && /\.json$/i.test(name);

const isSummary = (value: Partial<RunSummary> | null): value is RunSummary =>
  typeof value?.runId === 'string' &&
  typeof value.startedAt === 'string' &&
  typeof value.failed === 'boolean' &&
  typeof value.changedFiles === 'number' &&
  typeof value.wordsDelta === 'number';

/** What was read before, by the run's folder: every new run asks for all the thousands before it. */
const knownSummaries = new Map<
  string,
  { readonly modifiedAt: number; readonly summary: RunSummary }
>();

async function readSummary({ path, modifiedAt }: StateEntry): Promise<RunSummary | undefined> {
  const known = knownSummaries.get(path);
  if (known?.modifiedAt === modifiedAt) return known.summary;
  const summary = await readJsonFile<Partial<RunSummary>>(join(path, 'summary.json'));
  if (!isSummary(summary)) return undefined;
  knownSummaries.set(path, { modifiedAt, summary });
  return summary;
}

const readInput = async (folder: StateEntry) =>
  (await readJsonFile<StoredInput>(join(folder.path, 'input.json')))?.input;

export const readStateEntryCounts = ({ runs, artifacts }: StateEntries) => ({
  runCount: runs.filter(isRun).length,
  artifactCount: artifacts.filter(isArtifact).length,
});

/** When the records of the project last changed. */
export const readStateActivityTime = ({ runs, artifacts }: StateEntries): number | undefined =>
  latestOf([...runs, ...artifacts].map(({ modifiedAt }) => modifiedAt));

export function latestOf(times: readonly (number | undefined)[]): number | undefined {
  const known = times.filter((time) => time !== undefined);
  return known.length > 0 ? known.reduce((a, b) => Math.max(a, b)) : undefined;
}

export function squashToSingleLine(raw: string, maxLength: number): string {
  const line = raw.replace(/\s+/g, ' ').trim();
  return line.length > maxLength ? `${line.slice(0, maxLength)}…` : line;
}

interface Run {
  readonly folder: StateEntry;
  readonly summary: RunSummary | undefined;
}

/** A run without a summary, an old or a stopped one, is read from its events. */
async function readFromEvents(
  folder: StateEntry,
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

async function readRecentRun({ folder, summary }: Run): Promise<RecentRun> {
  const input = await readInput(folder);
  const { startedAt, failed, changedFiles } = summary ?? (await readFromEvents(folder));
  const instruction = typeof input?.instruction === 'string' ? input.instruction : '';
  const prompt = squashToSingleLine(instruction, PROMPT_MAX_LENGTH);
  return { runId: folder.name, startedAt, prompt, failed, changedFiles };
}

export interface RunLedger {
  /** The last few runs, newest first. */
  readonly recentRuns: readonly RecentRun[];
  readonly today: TodayOverview;
  readonly hourBuckets: readonly HourBucket[];
  readonly runCountsByDate: ReadonlyMap<string, number>;
}

/** What the run folders tell; each summary is read once. */
export async function readRunLedger(
  { runs: entries }: StateEntries,
  today: string,
): Promise<RunLedger> {
  const runs = await mapWithConcurrency(
    entries.filter(isRun),
    MAX_READ_CONCURRENCY,
    async (folder): Promise<Run> => ({ folder, summary: await readSummary(folder) }),
  );
  const newest = runs.toSorted((a, b) => b.folder.modifiedAt - a.folder.modifiedAt);
  const ofToday = runs.filter(({ folder }) => beijingDateOf(folder.modifiedAt) === today);
  const inputs = await mapWithConcurrency(ofToday, MAX_READ_CONCURRENCY, ({ folder }) =>
    readInput(folder),
  );
  return {
    recentRuns: await Promise.all(newest.slice(0, RECENT_RUNS_LIMIT).map(readRecentRun)),
    today: summarizeToday(
      ofToday.length,
      ofToday.flatMap(({ summary }) => summary ?? []),
      inputs.map((input) => input?.model),
    ),
    ...countStarts(runs.map(({ folder, summary }) => summary?.startedAt ?? folder.modifiedAt)),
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

import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { MAX_READ_CONCURRENCY } from '../../../lib/facts/countedFiles';
import {
  countStarts,
  latestOf,
  RECENT_RUNS_LIMIT,
  type RecordedActivity,
  type RunLedger,
  summarizeToday,
  toPromptLine,
} from '../../../lib/facts/runActivity';
import { beijingDateOf } from '../../../shared/calendar';
import { mapWithConcurrency } from '../../../shared/concurrency';
import type { RecentRun } from '../../../shared/records/facts';
import type { RunSummary } from '../../../shared/records/run';
import { fileExists } from '../../disk/existence';
import { readIntactJsonLines, readJsonFile } from '../../disk/jsonFiles';
import { readConversations } from '../conversationIndex';
import { projectStateRoot } from '../stateRoots';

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

export const isRun = ({ name, isFolder }: StateEntry) => isFolder && !name.startsWith('.');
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

export const readRecordedActivity = ({ runs, artifacts }: StateEntries): RecordedActivity => ({
  runCount: runs.filter(isRun).length,
  artifactCount: artifacts.filter(isArtifact).length,
  touchedAt: latestOf([...runs, ...artifacts].map(({ modifiedAt }) => modifiedAt)),
});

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
  const prompt = toPromptLine(instruction);
  return { runId: folder.name, startedAt, prompt, failed, changedFiles };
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
  const newest = runs
    .filter(({ summary }) => summary?.changedFiles !== 0)
    .sort((a, b) => b.folder.modifiedAt - a.folder.modifiedAt);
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

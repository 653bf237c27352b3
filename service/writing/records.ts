import { buildDomain } from '../../lib/archive/skeleton';
import { isCounted, type ReadText, toCountedFile } from '../../lib/facts/countedFiles';
import { addToHistory } from '../../lib/facts/dayTable';
import { countDrama } from '../../lib/facts/dramaFacts';
import { buildProjectFacts, dailyEntryOf } from '../../lib/facts/factsRecord';
import { countNovel, withRuns } from '../../lib/facts/overview';
import {
  countStarts,
  latestOf,
  RECENT_RUNS_LIMIT,
  type RunLedger,
  summarizeToday,
  toPromptLine,
} from '../../lib/facts/runActivity';
import { beijingDateOf } from '../../shared/calendar';
import { parseJson } from '../../shared/jsonValues';
import { defaultSceneDefinition, mergeSceneDefinition } from '../../shared/scenes';
import type { CloudWork, PublishedRecords, StoredRun } from './works';

function ledgerOf(runs: readonly StoredRun[], today: string): RunLedger {
  const ofToday = runs.filter(({ run }) => beijingDateOf(run.created_at) === today);
  return {
    recentRuns: runs
      .filter(({ summary }) => summary?.changedFiles)
      .slice(-RECENT_RUNS_LIMIT)
      .reverse()
      .map(({ run, summary }) => ({
        runId: run.id,
        startedAt: run.created_at,
        prompt: toPromptLine(run.prompt),
        failed: run.status === 'failed',
        changedFiles: summary?.changedFiles ?? 0,
      })),
    today: summarizeToday(
      ofToday.length,
      ofToday.flatMap(({ summary }) => summary ?? []),
      ofToday.map(({ model }) => model),
    ),
    ...countStarts(runs.map(({ run }) => run.created_at)),
  };
}

/** Counts the work as the workbench counts those on a disk. */
async function count(work: CloudWork, now: Date) {
  const { name, scene, createdAt, runs, published, revision } = work;
  const { files, changedAt = {} } = revision;
  const read: ReadText = async (path) => {
    const file = Object.hasOwn(files, path) ? files[path] : undefined;
    return typeof file === 'string' ? file : null;
  };
  const paths = Object.keys(files).sort();
  const timeOf = (path: string) => Date.parse(changedAt[path] ?? createdAt);
  const ledger = ledgerOf(runs, beijingDateOf(now));
  const documents = { paths, read: async (path: string) => (await read(path)) ?? '' };
  const domain = await buildDomain({ name, scene }, documents);
  const { days = [], milestones = [] } = published ?? {};
  if (scene === 'short-drama') {
    const times = new Map(paths.map((path) => [path, timeOf(path)]));
    const { runCountsByDate } = ledger;
    const facts = await countDrama({ project: work, files: times, read, runCountsByDate }, now);
    return { domain, facts, days, milestones };
  }
  const counted = await countNovel(
    {
      project: work,
      scene: mergeSceneDefinition(
        defaultSceneDefinition(scene),
        parseJson((await read('.inkloom/scene.json')) ?? ''),
      ),
      files: paths.filter(isCounted).map((path) => toCountedFile(path, timeOf(path))),
      read,
      days,
      milestones,
      runCountsByDate: ledger.runCountsByDate,
    },
    now,
  );
  const records = {
    runCount: runs.length,
    artifactCount: 0,
    touchedAt: latestOf(runs.map(({ run }) => Date.parse(run.completed_at ?? run.created_at))),
  };
  const overview = withRuns(counted, ledger, records, now);
  const facts = buildProjectFacts(overview);
  return {
    domain,
    facts,
    days: addToHistory(days, overview.days, dailyEntryOf(facts, overview.changedToday)),
    milestones: overview.recent.milestones,
  };
}

/** What the documents of a work tell about it, as files that it has beside them. */
export async function publishRecords(work: CloudWork): Promise<PublishedRecords['files']> {
  const now = new Date();
  const { name, revision, runs } = work;
  const ended = runs.filter(({ run }) => run.completed_at).length;
  const stamp = [revision.id, name, runs.length, ended, beijingDateOf(now)].join(' ');
  if (work.published?.stamp === stamp) return work.published.files;
  try {
    const { domain, facts, ...history } = await count(work, now);
    const { archive, binding: _, ...rest } = domain;
    const { profile, ...pages } = archive;
    const files = {
      '.inkloom/metrics/facts.json': JSON.stringify(facts),
      '.inkloom/metrics/domain.json': JSON.stringify({ ...rest, pages, profile }),
    };
    work.published = { stamp, files, ...history };
    return files;
  } catch (error) {
    // The work can be read and written all the same.
    console.error(error);
    return {};
  }
}

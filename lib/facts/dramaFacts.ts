import { beijingDateOf, countStreaks, developmentDays } from '../../shared/calendar';
import { mapWithConcurrency } from '../../shared/concurrency';
import {
  DRAMA_ROLE_ORDER,
  type DramaRole,
  isDramaTextPath,
  resolveDramaRoles,
  toDramaRolePaths,
} from '../../shared/dramaRoles';
import { groupBy } from '../../shared/groupBy';
import { sumOf } from '../../shared/numbers';
import type { DramaFacts, ProjectFacts } from '../../shared/records/facts';
import type { ProjectRecord } from '../../shared/records/project';
import { REFERENCE_FOLDER } from '../../shared/wordCounts';
import { readDramaRoleConfig } from '../archive/skeleton';
import { countShotRows, filesByEpisode, parseReviewVerdict, reviewVerdict } from '../script';
import { withoutBoundTwice } from './boundScripts';
import { daysByOldestFile, MAX_READ_CONCURRENCY, type ReadText } from './countedFiles';
import { toHeatmap } from './dayTable';
import { type DramaFile, readDramaFile, withRole } from './dramaFiles';
import { buildDramaStages } from './dramaStages';
import { FACTS_SCHEMA_VERSION } from './factsRecord';
import type { RunLedger } from './runActivity';

/** What a complete delivery holds: notes, pitch, characters, line statistics, self-check. */
const DELIVERY_TOTAL = 5;
const RECENT_FILES = 5;
const SKIPPED_FOLDERS = ['.inkloom', 'node_modules', 'generated-images', REFERENCE_FOLDER];

const PAGE_OF_ROLE: Partial<Record<DramaRole, string>> = {
  beats: 'episodes',
  characters: 'characters',
  market: 'settings',
  benchmark: 'settings',
  story: 'settings',
  scenes: 'settings',
};

const episodesOf = (files: readonly DramaFile[]): number =>
  new Set(files.flatMap(({ episodeIds }) => episodeIds)).size;

/** Everything that the numbers of a short drama are made of, wherever it lies. */
export interface CountedDrama {
  readonly project: Pick<ProjectRecord, 'createdAt'>;
  /** By path, when each file was last changed. */
  readonly files: ReadonlyMap<string, number>;
  readonly read: ReadText;
  readonly runCountsByDate: RunLedger['runCountsByDate'];
  /** Days of writing of which no file may tell any more. */
  readonly earlier?: readonly string[];
}

/** A short drama in numbers. Its files are known by their roles, not by fixed places. */
export async function countDrama(
  { project, files: times, read, runCountsByDate, earlier = [] }: CountedDrama,
  now: Date,
): Promise<ProjectFacts> {
  const today = beijingDateOf(now);
  const config = await readDramaRoleConfig(async (path) => (await read(path)) ?? '');
  const considered = [...times.keys()].filter(
    (path) => isDramaTextPath(path) && !SKIPPED_FOLDERS.includes(path.split('/', 1)[0] ?? ''),
  );
  const groups = resolveDramaRoles(
    considered.map((path) => ({ path })),
    config,
  );
  const entries = DRAMA_ROLE_ORDER.flatMap((role) =>
    groups[role].map((entry) => ({ role, entry })),
  );
  const documents = await mapWithConcurrency(entries, MAX_READ_CONCURRENCY, ({ role, entry }) =>
    readDramaFile(read, role, entry, times.get(entry.path) ?? 0),
  );
  const files = withoutBoundTwice(documents);
  const written = files
    .filter(({ role }) => role !== 'source')
    .sort((a, b) => a.modifiedAt - b.modifiedAt);
  const reviews = withRole(written, 'review');
  const judged = [...filesByEpisode(reviews)].filter(([id, { path, text }]) =>
    reviewVerdict(text, id, path),
  );
  const shots = withRole(written, 'shots');
  const ofNoEpisode = shots.filter(({ episodeIds }) => episodeIds.length === 0);
  const shotLists = new Set([...filesByEpisode(shots).values(), ...ofNoEpisode]);

  const drama: DramaFacts = {
    episodes: episodesOf(withRole(files, 'script', 'shots', 'review', 'beats')),
    scripted: episodesOf(withRole(files, 'script')),
    shots: sumOf([...shotLists], ({ text }) => countShotRows(text)),
    // A review of the whole drama is none of an episode, unless there are no others.
    reviewed: judged.length || reviews.filter(({ text }) => parseReviewVerdict(text)).length,
    deliveryFiles: withRole(files, 'delivery').length,
    deliveryTotal: config?.delivery ? undefined : DELIVERY_TOTAL,
    dialogueChars: sumOf(files, ({ dialogueChars }) => dialogueChars),
    roles: toDramaRolePaths(groups, config),
  };

  const latest = written.slice(-RECENT_FILES);
  const byDate = groupBy(written, ({ modifiedAt }) => beijingDateOf(modifiedAt));
  const days = new Map(
    [...byDate].map(([date, own]) => {
      const words = sumOf(own, (file) => file.words);
      return [date, { date, words, settingsOnly: false }];
    }),
  );
  const activeDates = [...new Set([...byDate.keys(), ...earlier])];
  const streaks = countStreaks(activeDates);
  const total = sumOf(withRole(files, 'script'), ({ words }) => words);
  const writtenToday = withRole(files, 'script').filter(
    ({ modifiedAt }) => beijingDateOf(modifiedAt) === today,
  );

  return {
    schemaVersion: FACTS_SCHEMA_VERSION,
    template: 'short-drama',
    generatedAt: now.toISOString(),
    startedAt: project.createdAt,
    runs: { count: 0 },
    words: { total, today: sumOf(writtenToday, ({ words }) => words), all: total },
    chapters: { count: drama.episodes },
    days: {
      active: activeDates.length,
      // Here a streak lives only as long as today is part of it.
      streak: activeDates.includes(today)
        ? countStreaks(activeDates.filter((date) => date <= today)).current
        : 0,
      longestStreak: streaks.longest,
    },
    heatmap: toHeatmap(today, days, runCountsByDate),
    hourBuckets: Array.from({ length: 24 }, (_, hour) => ({ hour, runs: 0 })),
    today: { runs: 0, idleRuns: 0, models: [] },
    recentRuns: [],
    milestones: [],
    stages: buildDramaStages(files, drama),
    todos: [],
    files: { total: considered.length, counted: considered.length, truncated: false },
    developmentDays: {
      days: developmentDays(project.createdAt, today),
      alternates: daysByOldestFile(written, today),
    },
    changes: [...latest].reverse().map(({ path, role, modifiedAt }) => ({
      kind: 'ai',
      text: `更新了 ${path}`,
      at: new Date(modifiedAt).toISOString(),
      targetPage: PAGE_OF_ROLE[role] ?? 'script',
    })),
    recentOutputs: latest.map(({ path, modifiedAt }) => `${path} | ${beijingDateOf(modifiedAt)}`),
    gaps: [],
    drama,
  };
}

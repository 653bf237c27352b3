import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { beijingDateOf } from '../../../shared/calendar';
import { mapWithConcurrency } from '../../../shared/concurrency';
import type { ProjectFacts, RecountResult } from '../../../shared/records/facts';
import type { ProjectRecord } from '../../../shared/records/project';
import { readJsonFile } from '../../jsonFiles';
import { readSceneDefinition } from '../domain/sceneFile';
import { readProject, requireProject } from '../projectStore';
import { readDailySnapshot, upsertDailyEntry, writeDailySnapshot } from './dailySnapshot';
import { computeDramaFacts } from './dramaFacts';
import { FACTS_SCHEMA_VERSION, factsPath, writeFacts, writeProjectFacts } from './factsRecord';
import { MAX_READ_CONCURRENCY } from './folderScan';
import { computeProjectOverview, describeActivity, type ProjectOverview } from './overview';
import { latestOf, readRunLedger, readStateActivityTime, readStateEntryCounts } from './runLedger';

/** The last overview of each novel, with the day on which it was made. */
const overviews = new Map<string, { readonly date: string; readonly overview: ProjectOverview }>();

async function countNovel(project: ProjectRecord): Promise<ProjectOverview> {
  const now = new Date();
  const overview = await computeProjectOverview(project, now);
  overviews.set(project.id, { date: beijingDateOf(now), overview });
  return overview;
}

async function countDrama(project: ProjectRecord): Promise<ProjectFacts> {
  const facts = await computeDramaFacts(project);
  await writeFacts(project.id, facts);
  return facts;
}

async function readStoredFacts(projectId: string): Promise<ProjectFacts | null> {
  const facts = await readJsonFile<ProjectFacts>(factsPath(projectId));
  return facts?.schemaVersion === FACTS_SCHEMA_VERSION ? facts : null;
}

export async function readProjectFacts(projectId: string): Promise<ProjectFacts | null> {
  const project = await readProject(projectId);
  if (!project) return null;
  const stored = await readStoredFacts(projectId);
  if (project.scene === 'short-drama') {
    return stored?.template === 'short-drama' ? stored : countDrama(project);
  }
  if (stored) return stored;
  const cached = overviews.get(projectId);
  try {
    if (cached?.date === beijingDateOf(Date.now())) await storeFacts(project, cached.overview);
    else await countNovel(project);
  } catch {
    return null;
  }
  return readStoredFacts(projectId);
}

const todaysWords = ({ heatmap }: ProjectOverview, today: string): number =>
  Math.max(0, heatmap.find(({ date }) => date === today)?.words ?? 0);

async function storeFacts(project: ProjectRecord, overview: ProjectOverview): Promise<void> {
  const scene = await readSceneDefinition(project.folderPath, undefined, project.scene);
  const today = beijingDateOf(overview.countedAt);
  await writeProjectFacts(overview, scene.id, todaysWords(overview, today));
}

export async function recountProject(
  projectId: string,
  scope: string = 'full',
): Promise<RecountResult> {
  const begin = performance.now();
  const project = await requireProject(projectId);
  const answer = (result: Pick<RecountResult, 'countedAt' | 'scope' | 'truncated'>) => ({
    ...result,
    durationMs: Math.round(performance.now() - begin),
  });
  if (project.scene === 'short-drama') {
    const { generatedAt } = await countDrama(project);
    return answer({ countedAt: generatedAt, scope: 'full', truncated: false });
  }
  const base = overviews.get(projectId)?.overview;
  const isIncremental = scope === 'incremental' && base !== undefined;
  const overview = isIncremental ? await refresh(project, base) : await countNovel(project);
  return answer({
    countedAt: overview.countedAt,
    scope: isIncremental ? 'incremental' : 'full',
    truncated: overview.stats.truncated,
  });
}

/** When the folder itself last changed, and how much of it today. Nothing below it is looked at. */
async function readTopLevelTouch(
  folderPath: string,
  today: string,
): Promise<{ readonly latest: number | undefined; readonly changedFilesToday: number }> {
  const names = await readdir(folderPath).catch(() => []);
  const times = await mapWithConcurrency(names, MAX_READ_CONCURRENCY, async (name) => {
    const entry = await stat(join(folderPath, name)).catch(() => undefined);
    return entry?.mtimeMs;
  });
  return {
    latest: latestOf(times),
    changedFilesToday: times.filter((time) => time !== undefined && beijingDateOf(time) === today)
      .length,
  };
}

/** Renews what runs change, without counting a word: cheap enough for the end of every run. */
async function refresh(project: ProjectRecord, base: ProjectOverview): Promise<ProjectOverview> {
  const now = new Date();
  const today = beijingDateOf(now);
  const snapshot = await readDailySnapshot(project.id);
  const [touch, activityTime, entryCounts, ledger] = await Promise.all([
    readTopLevelTouch(project.folderPath, today),
    readStateActivityTime(project.id),
    readStateEntryCounts(project.id),
    readRunLedger(project.id, today),
  ]);
  const { daysSinceLastWrite: _, ...recent } = base.recent;
  const overview: ProjectOverview = {
    ...base,
    countedAt: now.toISOString(),
    recentRuns: ledger.recentRuns,
    today: ledger.today,
    hourBuckets: ledger.hourBuckets,
    heatmap: base.heatmap.map((day) => ({
      ...day,
      runs: ledger.runCountsByDate.get(day.date) ?? 0,
    })),
    recent: {
      ...recent,
      ...describeActivity(latestOf([touch.latest, activityTime]), today),
      ...entryCounts,
    },
  };
  overviews.set(project.id, { date: today, overview });
  const { runs, wordsDelta } = ledger.today;
  await writeDailySnapshot({
    projectId: project.id,
    days: upsertDailyEntry(snapshot.days, {
      date: today,
      words: todaysWords(overview, today),
      chapters: base.progress.chapters,
      changedFiles: touch.changedFilesToday,
      runs,
      ...(wordsDelta === undefined ? {} : { wordsDelta }),
    }),
    milestones: snapshot.milestones ?? base.recent.milestones,
  });
  await storeFacts(project, overview);
  return overview;
}

export const projectFactsHandlers = { getProjectFacts: readProjectFacts, recountProject };

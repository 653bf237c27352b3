import type { projectFactsChannels } from '../../../bridge/channels/projects';
import type { Served } from '../../../bridge/contract';
import { toHeatmap } from '../../../lib/facts/dayTable';
import { FACTS_SCHEMA_VERSION } from '../../../lib/facts/factsRecord';
import { describeActivity, type ProjectOverview } from '../../../lib/facts/overview';
import { latestOf } from '../../../lib/facts/runActivity';
import { beijingDateOf } from '../../../shared/calendar';
import { inTurn } from '../../../shared/inTurn';
import type { ProjectFacts, RecountResult } from '../../../shared/records/facts';
import type { ProjectRecord } from '../../../shared/records/project';
import type { Page } from '../../channels';
import { readJsonFile } from '../../disk/jsonFiles';
import { isReachable } from '../../disk/reachFolder';
import { inThread } from '../../disk/threads/inThread';
import { readProject, requireProject } from '../projectStore';
import { readDailySnapshot } from './dailySnapshot';
import { computeDramaFacts } from './dramaFacts';
import { factsPath, writeFacts, writeProjectFacts } from './factsFile';
import { computeProjectOverview } from './overview';
import { listStateEntries, readRecordedActivity, readRunLedger } from './runLedger';
import { storeCount } from './storeCount';

/** The last overview of each novel, with the day on which it was made. */
const overviews = new Map<string, { readonly date: string; readonly overview: ProjectOverview }>();

/** None for a new work that got the id of a deleted one. */
function lastOverviewOf({ id, createdAt }: ProjectRecord) {
  const last = overviews.get(id);
  return last?.overview.startedAt === createdAt ? last : undefined;
}

/** Counts of one work take turns, so that an older one never puts its numbers over a newer one's. */
const whileCounting = <T>(projectId: string, count: () => Promise<T>): Promise<T> =>
  inTurn(factsPath(projectId), count);

async function countNovel(project: ProjectRecord): Promise<ProjectOverview> {
  const now = new Date();
  const overview = await computeProjectOverview(project, now);
  const isSeen = overview.stats.files > 0;
  if (isSeen) overviews.set(project.id, { date: beijingDateOf(now), overview });
  return overview;
}

async function countDrama(project: ProjectRecord): Promise<ProjectFacts> {
  const facts = await computeDramaFacts(project);
  if (await isReachable(project.folderPath)) await writeFacts(project.id, facts);
  return facts;
}

async function readStoredFacts({ id, scene }: ProjectRecord): Promise<ProjectFacts | null> {
  const facts = await readJsonFile<ProjectFacts>(factsPath(id));
  const isOfScene = scene !== 'short-drama' || facts?.template === scene;
  return isOfScene && facts?.schemaVersion === FACTS_SCHEMA_VERSION ? facts : null;
}

async function countFacts(project: ProjectRecord): Promise<ProjectFacts | null> {
  if (project.scene === 'short-drama') return countDrama(project);
  const last = lastOverviewOf(project);
  const isOfToday = last?.date === beijingDateOf(Date.now());
  try {
    if (isOfToday) await writeProjectFacts(last.overview, project.scene);
    else await countNovel(project);
  } catch {
    return null;
  }
  return readStoredFacts(project);
}

export async function readProjectFacts(projectId: string): Promise<ProjectFacts | null> {
  const project = await readProject(projectId);
  if (!project) return null;
  const read = () => readStoredFacts(project);
  return (
    (await read()) ??
    whileCounting(projectId, async () => (await read()) ?? (await countFacts(project)))
  );
}

async function recount(
  project: ProjectRecord,
  scope: string,
): Promise<Omit<RecountResult, 'durationMs'>> {
  if (project.scene === 'short-drama') {
    const { generatedAt } = await countDrama(project);
    return { countedAt: generatedAt, scope: 'full', truncated: false };
  }
  const base = lastOverviewOf(project)?.overview;
  const isIncremental = scope === 'incremental' && base !== undefined;
  const overview = isIncremental ? await refresh(project, base) : await countNovel(project);
  return {
    countedAt: overview.countedAt,
    scope: isIncremental ? 'incremental' : 'full',
    truncated: overview.stats.truncated,
  };
}

export async function recountProject(
  projectId: string,
  scope: string = 'full',
): Promise<RecountResult> {
  const begin = performance.now();
  const project = await requireProject(projectId);
  const result = await whileCounting(projectId, () => recount(project, scope));
  return { ...result, durationMs: Math.round(performance.now() - begin) };
}

/** When the folder itself last changed, and how much of it today. Nothing below it is looked at. */
async function readTopLevelTouch(
  folderPath: string,
  today: string,
): Promise<{ readonly latest: number | undefined; readonly changedFilesToday: number }> {
  const entries = await inThread('listFolder', folderPath, '', true).catch(() => []);
  const times = entries.map(({ updatedAt }) => Date.parse(updatedAt));
  return {
    latest: latestOf(times),
    changedFilesToday: times.filter((time) => beijingDateOf(time) === today).length,
  };
}

/** Renews what runs change, without counting a word: cheap enough for the end of every run. */
async function refresh(project: ProjectRecord, base: ProjectOverview): Promise<ProjectOverview> {
  const now = new Date();
  const today = beijingDateOf(now);
  const snapshot = await readDailySnapshot(project.id);
  const [touch, entries] = await Promise.all([
    readTopLevelTouch(project.folderPath, today),
    listStateEntries(project.id),
  ]);
  const { runCountsByDate, ...runs } = await readRunLedger(entries, today);
  const { daysSinceLastWrite: _, ...recent } = base.recent;
  const overview: ProjectOverview = {
    ...base,
    countedAt: now.toISOString(),
    ...runs,
    heatmap: toHeatmap(today, new Map(base.heatmap.map((day) => [day.date, day])), runCountsByDate),
    recent: {
      ...recent,
      ...describeActivity(readRecordedActivity(entries), touch.latest, today),
    },
  };
  overviews.set(project.id, { date: today, overview });
  await storeCount(project, overview, touch.changedFilesToday, {
    days: snapshot.days,
    milestones: snapshot.milestones ?? base.recent.milestones,
  });
  return overview;
}

export const projectFactsHandlers: Served<typeof projectFactsChannels, Page> = {
  getProjectFacts: readProjectFacts,
  recountProject,
};

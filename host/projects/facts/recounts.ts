import type { projectFactsChannels } from '../../../bridge/channels/projects';
import type { Served } from '../../../bridge/contract';
import { addToHistory } from '../../../lib/facts/dayTable';
import {
  buildProjectFacts,
  dailyEntryOf,
  FACTS_SCHEMA_VERSION,
} from '../../../lib/facts/factsRecord';
import { countNovel, type ProjectOverview, withRuns } from '../../../lib/facts/overview';
import { latestOf } from '../../../lib/facts/runActivity';
import { beijingDateOf } from '../../../shared/calendar';
import { inTurn } from '../../../shared/inTurn';
import type { ProjectFacts, RecountResult } from '../../../shared/records/facts';
import type { ProjectRecord } from '../../../shared/records/project';
import type { Page } from '../../channels';
import { readJsonFile } from '../../disk/jsonFiles';
import { isReachable } from '../../disk/reachFolder';
import { inThread } from '../../disk/threads/inThread';
import { readSceneDefinition } from '../archive/sceneFile';
import { readProject, requireProject } from '../projectStore';
import { readDailySnapshot, writeDailySnapshot } from './dailySnapshot';
import { computeDramaFacts } from './dramaFacts';
import { factsPath, writeFacts } from './factsFile';
import { scanProjectFolder, textsOf } from './folderScan';
import { listStateEntries, readRecordedActivity, readRunLedger } from './runLedger';

/** The last overview of each novel. */
const overviews = new Map<string, ProjectOverview>();

/** Counts of one work take turns, so that an older one never puts its numbers over a newer one's. */
const whileCounting = <T>(projectId: string, count: () => Promise<T>): Promise<T> =>
  inTurn(factsPath(projectId), count);

/** When the folder itself last changed, and how much of it today. Nothing below it is looked at. */
async function readTopLevelTouch(folderPath: string, today: string) {
  const entries = await inThread('listFolder', folderPath, '', true).catch(() => []);
  const times = entries.map(({ updatedAt }) => Date.parse(updatedAt));
  const changedToday = times.filter((time) => beijingDateOf(time) === today).length;
  const touchedAt = latestOf(times);
  return { changedToday, ...(touchedAt !== undefined && { touchedAt }) };
}

/**
 * Counts a novel, and writes the day's entry and what every overview screen reads. With an earlier count it renews only
 * what runs change, without counting a word: cheap enough for the end of every run.
 */
async function computeProjectOverview(
  project: ProjectRecord,
  base?: ProjectOverview,
): Promise<ProjectOverview> {
  const { id, folderPath, scene } = project;
  const now = new Date();
  const today = beijingDateOf(now);
  const { days, milestones } = await readDailySnapshot(id);
  const entries = await listStateEntries(id);
  const ledger = await readRunLedger(entries, today);
  const count = base
    ? { ...base, ...(await readTopLevelTouch(folderPath, today)) }
    : await countNovel(
        {
          project,
          scene: await readSceneDefinition(folderPath, undefined, scene),
          files: await scanProjectFolder(folderPath),
          read: textsOf(folderPath),
          days,
          milestones: milestones ?? [],
          runCountsByDate: ledger.runCountsByDate,
        },
        now,
      );
  const overview = withRuns(count, ledger, readRecordedActivity(entries), now);
  // While its disk is away a work counts as empty: the numbers of the last count stay.
  if (!base && !(await isReachable(folderPath))) return overview;
  if (overview.stats.files > 0) overviews.set(id, overview);
  const facts = buildProjectFacts(overview);
  await writeDailySnapshot({
    projectId: id,
    days: addToHistory(days, overview.days, dailyEntryOf(facts, overview.changedToday)),
    milestones: (base && milestones) ?? overview.recent.milestones,
  });
  await writeFacts(id, facts);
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

export async function readProjectFacts(projectId: string): Promise<ProjectFacts | null> {
  const project = await readProject(projectId);
  if (!project) return null;
  const read = () => readStoredFacts(project);
  const count = async () => {
    // What goes wrong with a drama is told in place of its numbers, with a button to try again.
    if (project.scene === 'short-drama') return countDrama(project);
    if (!(await isReachable(project.folderPath))) return null;
    return computeProjectOverview(project).then(buildProjectFacts, () => null);
  };
  return (await read()) ?? whileCounting(projectId, async () => (await read()) ?? count());
}

async function recount(
  project: ProjectRecord,
  scope: string,
): Promise<Omit<RecountResult, 'durationMs'>> {
  if (project.scene === 'short-drama') {
    const { generatedAt } = await countDrama(project);
    return { countedAt: generatedAt, scope: 'full', truncated: false };
  }
  const last = overviews.get(project.id);
  // None for a new work that got the id of a deleted one.
  const isKnown = last?.startedAt === project.createdAt;
  const base = scope === 'incremental' && isKnown ? last : undefined;
  const { countedAt, stats } = await computeProjectOverview(project, base);
  return { countedAt, scope: base ? 'incremental' : 'full', truncated: stats.truncated };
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

export const projectFactsHandlers: Served<typeof projectFactsChannels, Page> = {
  getProjectFacts: readProjectFacts,
  recountProject,
};

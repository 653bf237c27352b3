import {
  beijingDateOf,
  countStreaks,
  daysBetweenBeijingDates,
  developmentDays,
} from '../../../shared/calendar';
import { type Milestone, reachedMilestones, recordMilestones } from '../../../shared/milestones';
import type {
  DevelopmentDaysAlternate,
  HeatmapDay,
  HourBucket,
  OverviewCycle,
  OverviewPhase,
  OverviewStage,
  OverviewTodo,
  ReadinessItem,
  RecentRun,
  TodayOverview,
} from '../../../shared/records/facts';
import type { ProjectRecord } from '../../../shared/records/project';
import { isReachable } from '../../workspace/reachFolder';
import { readSceneDefinition } from '../archive/sceneFile';
import { type OverviewBook, resolveBookName } from './bookName';
import { buildCategorySections, type CategorySection } from './categories';
import { readDailySnapshot } from './dailySnapshot';
import { buildDayTable, countManuscriptFiles, toHeatmap } from './dayTable';
import { type ScannedFile, scanProjectFolder } from './folderScan';
import {
  latestOf,
  listStateEntries,
  readRunLedger,
  readStateActivityTime,
  readStateEntryCounts,
  type StateEntries,
} from './runLedger';
import { buildStages } from './stages';
import { readStateFile, type StateFileFields } from './stateFile';
import { storeCount } from './storeCount';

const IDLE_NOTICE_DAYS = 7;
const GAP_MIN_MISSING = 3;

export interface OverviewRecent {
  readonly lastActiveAt?: string;
  /** Only after a week without writing. */
  readonly daysSinceLastWrite?: number;
  readonly runCount: number;
  readonly artifactCount: number;
  readonly streakDays: number;
  readonly longestStreakDays: number;
  readonly milestones: readonly Milestone[];
}

/** A novel in numbers, as one full count found it. */
export interface ProjectOverview {
  readonly projectId: string;
  readonly countedAt: string;
  readonly startedAt: string;
  readonly book: OverviewBook;
  readonly developmentDays: number;
  readonly developmentDaysAlternates: readonly DevelopmentDaysAlternate[];
  readonly stages: readonly OverviewStage[];
  readonly todos: readonly OverviewTodo[];
  readonly recentRuns: readonly RecentRun[];
  readonly today: TodayOverview;
  readonly hourBuckets: readonly HourBucket[];
  readonly progress: {
    readonly chapters: number;
    readonly words: number;
    readonly documentWords: number;
    readonly targetChapters?: number;
    readonly targetWords?: number;
  };
  readonly heatmap: readonly HeatmapDay[];
  readonly recent: OverviewRecent;
  readonly sections: readonly CategorySection[];
  readonly gaps: readonly CategorySection[];
  readonly stats: { readonly files: number; readonly counted: number; readonly truncated: boolean };
  readonly phase?: OverviewPhase;
  readonly cycle?: OverviewCycle;
  readonly readiness?: readonly ReadinessItem[];
  readonly recentOutputs?: readonly string[];
}

const highestNumber = (texts: readonly string[], pattern: RegExp): number =>
  texts.reduce((highest, text) => Math.max(highest, Number(pattern.exec(text)?.[1] ?? 0)), 0);

function readCycle(
  files: readonly ScannedFile[],
  state: StateFileFields,
): OverviewCycle | undefined {
  const paths = files.map(({ relativePath }) => relativePath);
  const chapters = files.filter(({ kind }) => kind === 'manuscript').map(({ name }) => name);
  const volume = state.currentVolume ?? (highestNumber(paths, /卷\s*(\d+)/) || undefined);
  const last = highestNumber(chapters, /(?:ch|第)\s*0*(\d+)/i);
  const cycle = {
    ...(volume !== undefined && { volume }),
    ...(state.currentChapter && { chapter: state.currentChapter }),
    ...(last > 0 && { nextChapter: `ch${String(last + 1).padStart(3, '0')}` }),
  };
  return Object.keys(cycle).length > 0 ? cycle : undefined;
}

function readAlternates(
  files: readonly ScannedFile[],
  state: StateFileFields,
  today: string,
): DevelopmentDaysAlternate[] {
  const oldest = files.reduce((time, file) => Math.min(time, file.modifiedAt), Infinity);
  return [
    ...(state.startedAt
      ? [{ source: '状态.md 自记日期', days: developmentDays(state.startedAt, today) }]
      : []),
    ...(files.length > 0 ? [{ source: '最早文件时间', days: developmentDays(oldest, today) }] : []),
  ];
}

/**
 * How much is recorded of the work, when its files or records were last touched, and for how long it
 * has rested if that is worth a word.
 */
export function describeActivity(
  entries: StateEntries,
  filesTouchedAt: number | undefined,
  today: string,
): Omit<OverviewRecent, 'streakDays' | 'longestStreakDays' | 'milestones'> {
  const counts = readStateEntryCounts(entries);
  const latest = latestOf([filesTouchedAt, readStateActivityTime(entries)]);
  if (latest === undefined) return counts;
  const idleDays = daysBetweenBeijingDates(beijingDateOf(latest), today);
  return {
    ...counts,
    lastActiveAt: new Date(latest).toISOString(),
    ...(idleDays >= IDLE_NOTICE_DAYS && { daysSinceLastWrite: idleDays }),
  };
}

/** Counts the whole work anew and writes the day's entry and the facts record. */
export async function computeProjectOverview(
  project: ProjectRecord,
  now: Date,
): Promise<ProjectOverview> {
  const today = beijingDateOf(now);
  const snapshot = await readDailySnapshot(project.id);
  const [scene, state, files] = await Promise.all([
    readSceneDefinition(project.folderPath, undefined, project.scene),
    readStateFile(project, today),
    scanProjectFolder(project.folderPath),
  ]);
  const count = await countManuscriptFiles(files);
  const table = buildDayTable(files, count.wordsByFile, snapshot.days, today);
  const entries = await listStateEntries(project.id);
  const [{ runCountsByDate, ...runs }, sections, book] = await Promise.all([
    readRunLedger(entries, today),
    buildCategorySections(scene, files),
    resolveBookName(project.name, files, state),
  ]);

  const streaks = countStreaks([...table.days.keys(), ...runCountsByDate.keys()]);
  const { milestones } = recordMilestones(
    snapshot.milestones ?? [],
    reachedMilestones({ chapters: table.chapters, words: table.words, volumes: 0 }),
    today,
  );
  const filesTouchedAt = latestOf(files.map(({ modifiedAt }) => modifiedAt));
  const { stages, todos } = buildStages(files, table.chapters);
  const { targets } = scene;

  const overview: ProjectOverview = {
    projectId: project.id,
    countedAt: now.toISOString(),
    startedAt: project.createdAt,
    book,
    developmentDays: developmentDays(project.createdAt, today),
    developmentDaysAlternates: readAlternates(files, state, today),
    stages,
    todos,
    ...runs,
    progress: {
      chapters: table.chapters,
      words: table.words,
      documentWords: count.documentWords,
      targetChapters: targets?.chapters,
      targetWords: targets?.words,
    },
    heatmap: toHeatmap(today, table.days, runCountsByDate),
    recent: {
      ...describeActivity(entries, filesTouchedAt, today),
      streakDays: streaks.current,
      longestStreakDays: streaks.longest,
      milestones,
    },
    sections,
    gaps: sections.filter(({ missing }) => missing >= GAP_MIN_MISSING),
    stats: { files: files.length, counted: count.counted, truncated: count.truncated },
    phase: state.phase ? { value: state.phase, stage: state.stage } : undefined,
    cycle: readCycle(files, state),
    readiness: state.readiness,
    recentOutputs: state.recentOutputs,
  };

  // While its disk is away a work counts as empty: the numbers of the last count stay.
  if (!(await isReachable(project.folderPath))) return overview;
  await storeCount(project, overview, table.changedToday, { days: snapshot.days, milestones });
  return overview;
}

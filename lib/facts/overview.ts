import {
  beijingDateOf,
  countStreaks,
  daysBetweenBeijingDates,
  developmentDays,
} from '../../shared/calendar';
import { type Milestone, reachedMilestones, recordMilestones } from '../../shared/milestones';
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
} from '../../shared/records/facts';
import type { ProjectRecord } from '../../shared/records/project';
import type { SceneDefinition } from '../../shared/scenes';
import { boundScene } from '../archive/skeleton';
import { chapterFiles } from '../chapterFiles';
import { isTextChapterFileName, manuscriptSourcePath } from '../manuscript';
import { isStateDocument } from '../stateFields';
import { type OverviewBook, resolveBookName } from './bookName';
import { buildCategorySections, type CategorySection } from './categories';
import { type CountedFile, daysByOldestFile, type ReadText } from './countedFiles';
import { buildDayTable, countManuscriptFiles, type DailyEntry, toHeatmap } from './dayTable';
import { latestOf, type RecordedActivity, type RunLedger } from './runActivity';
import { buildStages } from './stages';
import { parseStateFile, type StateFileFields } from './stateFile';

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
  files: readonly CountedFile[],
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
  files: readonly CountedFile[],
  state: StateFileFields,
  today: string,
): DevelopmentDaysAlternate[] {
  return [
    ...(state.startedAt
      ? [{ source: '状态.md 自记日期', days: developmentDays(state.startedAt, today) }]
      : []),
    ...daysByOldestFile(files, today),
  ];
}

/** When a work and its records were last touched, and for how long it has rested if that is worth a word. */
export function describeActivity(
  { touchedAt, ...counts }: RecordedActivity,
  filesTouchedAt: number | undefined,
  today: string,
): Omit<OverviewRecent, 'streakDays' | 'longestStreakDays' | 'milestones'> {
  const latest = latestOf([filesTouchedAt, touchedAt]);
  if (latest === undefined) return counts;
  const idleDays = daysBetweenBeijingDates(beijingDateOf(latest), today);
  return {
    ...counts,
    lastActiveAt: new Date(latest).toISOString(),
    ...(idleDays >= IDLE_NOTICE_DAYS && { daysSinceLastWrite: idleDays }),
  };
}

/** Everything that the numbers of a novel are made of, wherever it lies. */
export interface CountedNovel {
  readonly project: Pick<ProjectRecord, 'id' | 'name' | 'createdAt'>;
  readonly scene: SceneDefinition;
  readonly files: readonly CountedFile[];
  readonly read: ReadText;
  /** What earlier counts have kept. */
  readonly days: readonly DailyEntry[];
  readonly milestones: readonly Milestone[];
  readonly ledger: RunLedger;
  readonly records: RecordedActivity;
}

/** As its page lists them: notes on 第3章 may bear that name too. Where it lists none, all that are named so. */
function countChapters(files: readonly CountedFile[]): number {
  const paths = files
    .filter(({ kind, name }) => kind === 'manuscript' && isTextChapterFileName(name))
    .map(({ relativePath }) => relativePath);
  return chapterFiles(paths, manuscriptSourcePath(boundScene({ paths }))).length || paths.length;
}

/** Counts the whole work anew. */
export async function countNovel(
  { project, scene, files, read, days, ledger, records, ...kept }: CountedNovel,
  now: Date,
): Promise<{ readonly overview: ProjectOverview; readonly changedToday: number }> {
  const today = beijingDateOf(now);
  const stateFile = files.find(({ relativePath }) => isStateDocument(relativePath));
  const stateText = stateFile && (await read(stateFile.relativePath));
  const state = parseStateFile(stateText ?? '', project.createdAt, today);
  const count = await countManuscriptFiles(files, read);
  const chapters = countChapters(files);
  const table = buildDayTable(files, count.wordsByFile, days, today);
  const [sections, book] = await Promise.all([
    buildCategorySections(scene, files, read),
    resolveBookName(project.name, files, read, state),
  ]);
  const { runCountsByDate, ...runs } = ledger;
  // Files from elsewhere may bear a date that is still to come, which would end every streak.
  const hasCome = (date: string) => date <= today;
  const streaks = countStreaks([...table.days.keys(), ...runCountsByDate.keys()].filter(hasCome));
  const { milestones } = recordMilestones(
    kept.milestones,
    reachedMilestones({ chapters, words: table.words, volumes: 0 }),
    today,
  );
  const filesTouchedAt = latestOf(files.map(({ modifiedAt }) => modifiedAt));
  const { stages, todos } = buildStages(files, chapters);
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
      chapters,
      words: table.words,
      documentWords: count.documentWords,
      targetChapters: targets?.chapters,
      targetWords: targets?.words,
    },
    heatmap: toHeatmap(today, table.days, runCountsByDate),
    recent: {
      ...describeActivity(records, filesTouchedAt, today),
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
  return { overview, changedToday: table.changedToday };
}

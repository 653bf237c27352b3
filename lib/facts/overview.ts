import {
  beijingDateOf,
  countStreaks,
  daysBetweenBeijingDates,
  developmentDays,
} from '../../shared/calendar';
import { type Milestone, reachedMilestones, recordMilestones } from '../../shared/milestones';
import type { OverviewCycle } from '../../shared/records/facts';
import type { ProjectRecord } from '../../shared/records/project';
import type { SceneDefinition } from '../../shared/scenes';
import { boundScene } from '../archive/skeleton';
import { chapterFiles } from '../chapterFiles';
import { isTextChapterFileName, manuscriptSourcePath } from '../manuscript';
import { isStateDocument } from '../stateFields';
import { resolveBookName } from './bookName';
import { buildCategorySections } from './categories';
import { type CountedFile, daysByOldestFile, type ReadText } from './countedFiles';
import { buildDayTable, countManuscriptFiles, type DailyEntry, toHeatmap } from './dayTable';
import { latestOf, type RecordedActivity, type RunLedger } from './runActivity';
import { buildStages } from './stages';
import { parseStateFile, type StateFileFields } from './stateFile';

const IDLE_NOTICE_DAYS = 7;
const GAP_MIN_MISSING = 3;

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

/** As its page lists them: notes on 第3章 may bear that name too. Where it lists none, all that are named so. */
function countChapters(files: readonly CountedFile[]): number {
  const paths = files
    .filter(({ kind, name }) => kind === 'manuscript' && isTextChapterFileName(name))
    .map(({ relativePath }) => relativePath);
  return chapterFiles(paths, manuscriptSourcePath(boundScene({ paths }))).length || paths.length;
}

/** Everything that the numbers of a novel are made of, wherever it lies. */
export interface CountedNovel {
  readonly project: Pick<ProjectRecord, 'id' | 'name' | 'createdAt' | 'scene'>;
  readonly scene: SceneDefinition;
  readonly files: readonly CountedFile[];
  readonly read: ReadText;
  /** What earlier counts have kept. */
  readonly days: readonly DailyEntry[];
  readonly milestones: readonly Milestone[];
  readonly runCountsByDate: RunLedger['runCountsByDate'];
}

/** Counts the whole work anew. What its files tell stands until they are counted again, whatever runs come meanwhile. */
export async function countNovel(
  { project, scene, files, read, runCountsByDate, ...kept }: CountedNovel,
  now: Date,
) {
  const today = beijingDateOf(now);
  const { id: projectId, createdAt, scene: template } = project;
  const stateFile = files.find(({ relativePath }) => isStateDocument(relativePath));
  const stateText = stateFile && (await read(stateFile.relativePath));
  const state = parseStateFile(stateText ?? '', createdAt, today);
  const { wordsByFile, ...count } = await countManuscriptFiles(files, read);
  const chapters = countChapters(files);
  const { days, words, changedToday } = buildDayTable(files, wordsByFile, kept.days, today);
  // Files from elsewhere may bear a date that is still to come, which would end every streak.
  const hasCome = (date: string) => date <= today;
  const { milestones } = recordMilestones(
    kept.milestones,
    reachedMilestones({ chapters, words, volumes: 0 }),
    today,
  );
  const { startedAt, phase, stage, readiness, recentOutputs } = state;
  // Old material that its author keeps beside a work does not make it any older.
  const written = [...days.values()].filter((day) => day.words > 0);
  const [sections, book] = await Promise.all([
    buildCategorySections(scene, files, read),
    resolveBookName(project.name, files, read, state),
  ]);
  const streaks = countStreaks([...days.keys(), ...runCountsByDate.keys()].filter(hasCome));
  return {
    projectId,
    template,
    startedAt: createdAt,
    book,
    developmentDays: developmentDays(createdAt, today),
    developmentDaysAlternates: [
      ...(startedAt
        ? [{ source: '状态.md 自记日期', days: developmentDays(startedAt, today) }]
        : []),
      ...daysByOldestFile(
        written.map(({ date }) => ({ modifiedAt: Date.parse(date) })),
        today,
      ),
    ],
    ...buildStages(files, chapters),
    progress: {
      chapters,
      words,
      documentWords: count.documentWords,
      targetChapters: scene.targets?.chapters,
      targetWords: scene.targets?.words,
    },
    recent: { streakDays: streaks.current, longestStreakDays: streaks.longest, milestones },
    sections,
    gaps: sections.filter(({ missing }) => missing >= GAP_MIN_MISSING),
    stats: { files: files.length, counted: count.counted, truncated: count.truncated },
    phase: phase ? { value: phase, stage } : undefined,
    cycle: readCycle(files, state),
    readiness,
    recentOutputs,
    days,
    changedToday,
    touchedAt: latestOf(files.map(({ modifiedAt }) => modifiedAt)),
  };
}

/** When a work and its records were last touched, and for how long it has rested if that is worth a word. */
function restOf(touchedAt: number | undefined, today: string) {
  if (touchedAt === undefined) return { lastActiveAt: undefined, daysSinceLastWrite: undefined };
  const idleDays = daysBetweenBeijingDates(beijingDateOf(touchedAt), today);
  return {
    lastActiveAt: new Date(touchedAt).toISOString(),
    daysSinceLastWrite: idleDays >= IDLE_NOTICE_DAYS ? idleDays : undefined,
  };
}

/** A novel in numbers. */
export type ProjectOverview = ReturnType<typeof withRuns>;

/** What the files of a novel told when they were last counted, and what its runs tell now. */
export function withRuns(
  count: Awaited<ReturnType<typeof countNovel>>,
  { runCountsByDate, ...runs }: RunLedger,
  { touchedAt, ...records }: RecordedActivity,
  now: Date,
) {
  const today = beijingDateOf(now);
  const rest = restOf(latestOf([count.touchedAt, touchedAt]), today);
  return {
    ...count,
    ...runs,
    countedAt: now.toISOString(),
    heatmap: toHeatmap(today, count.days, runCountsByDate),
    recent: { ...count.recent, ...records, ...rest },
  };
}

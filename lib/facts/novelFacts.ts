import {
  beijingDateOf,
  countStreaks,
  daysBetweenBeijingDates,
  developmentDays,
  listBeijingMonthDates,
} from '../../shared/calendar';
import { type Milestone, reachedMilestones, recordMilestones } from '../../shared/milestones';
import type { FactsChange, OverviewCycle, ProjectFacts } from '../../shared/records/facts';
import type { ProjectRecord } from '../../shared/records/project';
import type { SceneDefinition } from '../../shared/scenes';
import { newestFirst } from '../../shared/sorting';
import { boundScene } from '../archive/skeleton';
import { chapterFiles } from '../chapterFiles';
import { isTextChapterFileName, manuscriptSourcePath } from '../manuscript';
import { isStateDocument } from '../stateFields';
import { type CountedFile, daysByOldestFile, type ReadText } from './countedFiles';
import { buildDayTable, countManuscriptFiles, type DailyEntry, toHeatmap } from './dayTable';
import { findGaps } from './gaps';
import { latestOf, type RecordedActivity, type RunLedger } from './runActivity';
import { buildStages } from './stages';
import { parseStateFile, type StateFileFields } from './stateFile';

export const FACTS_SCHEMA_VERSION = 5;
const CHANGES_LIMIT = 10;
const IDLE_NOTICE_DAYS = 7;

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
  readonly project: Pick<ProjectRecord, 'createdAt' | 'scene'>;
  readonly scene: SceneDefinition;
  readonly files: readonly CountedFile[];
  readonly read: ReadText;
  /** What earlier counts have kept. */
  readonly days: readonly DailyEntry[];
  readonly milestones: readonly Milestone[];
  readonly runCountsByDate: RunLedger['runCountsByDate'];
}

/** What the files of a novel tell. It stands until they are counted again, whatever runs come meanwhile. */
export type NovelCount = Awaited<ReturnType<typeof countNovel>>;

/** Counts the whole work anew. */
export async function countNovel(
  { project, scene, files, read, runCountsByDate, ...kept }: CountedNovel,
  now: Date,
) {
  const today = beijingDateOf(now);
  const { createdAt, scene: template } = project;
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
  const alternates = [
    ...(startedAt ? [{ source: '状态.md 自记日期', days: developmentDays(startedAt, today) }] : []),
    ...daysByOldestFile(files, today),
  ];
  return {
    template,
    startedAt: createdAt,
    words: { total: words, all: count.documentWords },
    chapters: {
      count: chapters,
      target: scene.targets?.chapters,
      wordTarget: scene.targets?.words,
    },
    days,
    changedToday,
    streaks: countStreaks([...days.keys(), ...runCountsByDate.keys()].filter(hasCome)),
    milestones,
    ...buildStages(files, chapters),
    phase: phase ? { value: phase, stage } : undefined,
    cycle: readCycle(files, state),
    readiness,
    recentOutputs,
    files: { total: files.length, counted: count.counted, truncated: count.truncated },
    developmentDays: { days: developmentDays(createdAt, today), alternates },
    gaps: await findGaps(scene, files, read),
    touchedAt: latestOf(files.map(({ modifiedAt }) => modifiedAt)),
  };
}

/** When a work and its records were last touched, and for how long it has rested if that is worth a word. */
function restOf(
  touchedAt: number | undefined,
  today: string,
): Pick<ProjectFacts, 'lastActiveAt' | 'daysSinceLastWrite'> {
  if (touchedAt === undefined) return {};
  const idleDays = daysBetweenBeijingDates(beijingDateOf(touchedAt), today);
  return {
    lastActiveAt: new Date(touchedAt).toISOString(),
    ...(idleDays >= IDLE_NOTICE_DAYS && { daysSinceLastWrite: idleDays }),
  };
}

/** What the agent has written of late, the newest first. */
const writtenIn = ({ recentRuns }: RunLedger): readonly FactsChange[] =>
  recentRuns
    .filter(({ changedFiles }) => changedFiles > 0)
    .map(({ prompt, changedFiles, startedAt }) => ({
      kind: 'ai' as const,
      text: prompt || `AI 改了 ${changedFiles} 个文件`,
      at: startedAt,
      targetPage: '',
    }))
    .sort((a, b) => newestFirst(a.at, b.at));

/** The numbers of a novel, of what its files told when they were last counted and of what its runs tell now. */
export function novelFacts(
  count: NovelCount,
  ledger: RunLedger,
  records: RecordedActivity,
  now: Date,
): ProjectFacts {
  const { words, streaks, milestones, recentOutputs } = count;
  const { runCountsByDate, hourBuckets, recentRuns } = ledger;
  const today = beijingDateOf(now);
  const { lastActiveAt, ...rest } = restOf(latestOf([count.touchedAt, records.touchedAt]), today);
  const heatmap = toHeatmap(today, count.days, runCountsByDate);
  const month = listBeijingMonthDates(today);
  const written = writtenIn(ledger);
  const reached = milestones.map(({ label, date }) => ({
    kind: 'flow' as const,
    text: `里程碑：${label}`,
    at: date,
    targetPage: '',
  }));
  // As documents keep such a list, the newest at the end. The changes may lack some of it: an old novel reaches many
  // milestones on its first day here.
  const outputs = written.toReversed().map(({ text, at }) => `${text} | ${beijingDateOf(at)}`);
  return {
    schemaVersion: FACTS_SCHEMA_VERSION,
    template: count.template,
    generatedAt: now.toISOString(),
    startedAt: count.startedAt,
    runs: { count: records.runCount, lastAt: lastActiveAt },
    words: {
      total: words.total,
      today: heatmap.find(({ date }) => date === today)?.words ?? 0,
      all: words.all,
    },
    chapters: count.chapters,
    days: {
      active: heatmap.filter(
        ({ date, words, settingsOnly }) => month.includes(date) && (words > 0 || settingsOnly),
      ).length,
      streak: streaks.current,
      longestStreak: streaks.longest,
    },
    lastActiveAt,
    ...rest,
    heatmap,
    hourBuckets,
    today: ledger.today,
    recentRuns,
    milestones: milestones.map(({ kind, label, date }) => ({
      id: `${kind}:${label}`,
      kind,
      label,
      at: date,
    })),
    stages: count.stages,
    todos: count.todos,
    phase: count.phase,
    cycle: count.cycle,
    readiness: count.readiness,
    recentOutputs: recentOutputs ?? (outputs.length > 0 ? outputs : undefined),
    files: count.files,
    developmentDays: count.developmentDays,
    // What the workbench itself changed of late; the author's own edits are not in it.
    changes: [...written, ...reached]
      .sort((a, b) => newestFirst(a.at, b.at))
      .slice(0, CHANGES_LIMIT),
    gaps: count.gaps,
  };
}

/** What the history of the work keeps of the day on which it was counted. */
export const dailyEntryOf = (
  { generatedAt, words, chapters, today }: ProjectFacts,
  changedFiles: number,
): DailyEntry => ({
  date: beijingDateOf(generatedAt),
  words: words.today,
  chapters: chapters.count,
  changedFiles,
  runs: today.runs,
  wordsDelta: today.wordsDelta,
});

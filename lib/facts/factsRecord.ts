import {
  beijingDateOf,
  daysBetweenBeijingDates,
  listBeijingMonthDates,
} from '../../shared/calendar';
import type { FactsChange, ProjectFacts } from '../../shared/records/facts';
import { newestFirst } from '../../shared/sorting';
import { type DailyEntry, toHeatmap } from './dayTable';
import type { ProjectOverview } from './overview';
import { latestOf, type RecordedActivity, type RunLedger } from './runActivity';

export const FACTS_SCHEMA_VERSION = 5;
const CHANGES_LIMIT = 10;
const IDLE_NOTICE_DAYS = 7;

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
export function buildProjectFacts(
  overview: ProjectOverview,
  ledger: RunLedger,
  records: RecordedActivity,
  now: Date,
): ProjectFacts {
  const { words, streaks, milestones, recentOutputs } = overview;
  const { runCountsByDate, hourBuckets, recentRuns } = ledger;
  const today = beijingDateOf(now);
  const { lastActiveAt, ...rest } = restOf(
    latestOf([overview.touchedAt, records.touchedAt]),
    today,
  );
  const heatmap = toHeatmap(today, overview.days, runCountsByDate);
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
    template: overview.template,
    generatedAt: now.toISOString(),
    startedAt: overview.startedAt,
    runs: { count: records.runCount, lastAt: lastActiveAt },
    words: {
      total: words.total,
      today: heatmap.find(({ date }) => date === today)?.words ?? 0,
      all: words.all,
    },
    chapters: overview.chapters,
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
    stages: overview.stages,
    todos: overview.todos,
    phase: overview.phase,
    cycle: overview.cycle,
    readiness: overview.readiness,
    recentOutputs: recentOutputs ?? (outputs.length > 0 ? outputs : undefined),
    files: overview.files,
    developmentDays: overview.developmentDays,
    // What the workbench itself changed of late; the author's own edits are not in it.
    changes: [...written, ...reached]
      .sort((a, b) => newestFirst(a.at, b.at))
      .slice(0, CHANGES_LIMIT),
    gaps: overview.gaps.map(({ id, label, missing }) => ({ id, label, missing })),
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

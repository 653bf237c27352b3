import { beijingDateOf, listBeijingMonthDates } from '../../shared/calendar';
import type { FactsChange, ProjectFacts } from '../../shared/records/facts';
import { newestFirst } from '../../shared/sorting';
import type { DailyEntry } from './dayTable';
import type { ProjectOverview } from './overview';

export const FACTS_SCHEMA_VERSION = 5;
const CHANGES_LIMIT = 10;

/** What the agent has written of late, the newest first. */
const writtenIn = ({ recentRuns }: ProjectOverview): readonly FactsChange[] =>
  recentRuns
    .filter(({ changedFiles }) => changedFiles > 0)
    .map(({ prompt, changedFiles, startedAt }) => ({
      kind: 'ai' as const,
      text: prompt || `AI 改了 ${changedFiles} 个文件`,
      at: startedAt,
      targetPage: '',
    }))
    .sort((a, b) => newestFirst(a.at, b.at));

/** What the workbench itself changed of late; the author's own edits are not in it. */
function buildChanges(overview: ProjectOverview): FactsChange[] {
  const milestones = overview.recent.milestones.map(({ label, date }) => ({
    kind: 'flow' as const,
    text: `里程碑：${label}`,
    at: date,
    targetPage: '',
  }));
  return [...writtenIn(overview), ...milestones]
    .sort((a, b) => newestFirst(a.at, b.at))
    .slice(0, CHANGES_LIMIT);
}

/**
 * The same as documents keep such a list, the newest at the end. The changes may lack some of it: an old novel
 * reaches many milestones on its first day here.
 */
function outputsOf(overview: ProjectOverview): readonly string[] | undefined {
  const written = writtenIn(overview).toReversed();
  const lines = written.map(({ text, at }) => `${text} | ${beijingDateOf(at)}`);
  return lines.length > 0 ? lines : undefined;
}

/** The words of the day on which the work was counted. */
function todaysWords({ heatmap, countedAt }: ProjectOverview): number {
  const today = beijingDateOf(countedAt);
  return Math.max(0, heatmap.find(({ date }) => date === today)?.words ?? 0);
}

/** What the history of the work keeps of that day. */
export const dailyEntryOf = (overview: ProjectOverview, changedFiles: number): DailyEntry => ({
  date: beijingDateOf(overview.countedAt),
  words: todaysWords(overview),
  chapters: overview.progress.chapters,
  changedFiles,
  runs: overview.today.runs,
  wordsDelta: overview.today.wordsDelta,
});

export function buildProjectFacts(overview: ProjectOverview, template: string): ProjectFacts {
  const { progress, recent, stats, phase, cycle, readiness, recentOutputs } = overview;
  const { lastActiveAt, daysSinceLastWrite } = recent;
  const month = listBeijingMonthDates(beijingDateOf(overview.countedAt));
  const facts: ProjectFacts = {
    schemaVersion: FACTS_SCHEMA_VERSION,
    template,
    generatedAt: overview.countedAt,
    startedAt: overview.startedAt,
    runs: { count: recent.runCount, lastAt: lastActiveAt },
    words: {
      total: progress.words,
      today: todaysWords(overview),
      all: progress.documentWords,
    },
    chapters: {
      count: progress.chapters,
      target: progress.targetChapters,
      wordTarget: progress.targetWords,
    },
    days: {
      active: overview.heatmap.filter(
        ({ date, words, settingsOnly }) => month.includes(date) && (words > 0 || settingsOnly),
      ).length,
      streak: recent.streakDays,
      longestStreak: recent.longestStreakDays,
    },
    lastActiveAt,
    daysSinceLastWrite,
    heatmap: overview.heatmap,
    hourBuckets: overview.hourBuckets,
    today: overview.today,
    recentRuns: overview.recentRuns,
    milestones: recent.milestones.map(({ kind, label, date }) => ({
      id: `${kind}:${label}`,
      kind,
      label,
      at: date,
    })),
    stages: overview.stages,
    todos: overview.todos,
    phase,
    cycle,
    readiness,
    recentOutputs: recentOutputs ?? outputsOf(overview),
    files: { total: stats.files, counted: stats.counted, truncated: stats.truncated },
    developmentDays: {
      days: overview.developmentDays,
      alternates: overview.developmentDaysAlternates,
    },
    changes: buildChanges(overview),
    gaps: overview.gaps.map(({ id, label, missing }) => ({ id, label, missing })),
  };
  // The overview stays in memory and is refreshed in part: a record keeps what it was made of.
  return structuredClone(facts);
}

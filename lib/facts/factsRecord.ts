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
function buildChanges(overview: ProjectOverview): readonly FactsChange[] {
  const reached = overview.recent.milestones.map(({ label, date }) => ({
    kind: 'flow' as const,
    text: `里程碑：${label}`,
    at: date,
    targetPage: '',
  }));
  return [...writtenIn(overview), ...reached]
    .sort((a, b) => newestFirst(a.at, b.at))
    .slice(0, CHANGES_LIMIT);
}

/** What the pages show of a novel in numbers. */
export function buildProjectFacts(overview: ProjectOverview): ProjectFacts {
  const { countedAt, progress, recent, heatmap, stats, recentOutputs } = overview;
  const today = beijingDateOf(countedAt);
  const month = listBeijingMonthDates(today);
  // As documents keep such a list, the newest at the end. The changes may lack some of it: an old novel reaches many
  // milestones on its first day here.
  const written = writtenIn(overview).toReversed();
  const outputs = written.map(({ text, at }) => `${text} | ${beijingDateOf(at)}`);
  return {
    schemaVersion: FACTS_SCHEMA_VERSION,
    template: overview.template,
    generatedAt: countedAt,
    startedAt: overview.startedAt,
    runs: { count: recent.runCount, lastAt: recent.lastActiveAt },
    words: {
      total: progress.words,
      today: heatmap.find(({ date }) => date === today)?.words ?? 0,
      all: progress.documentWords,
    },
    chapters: {
      count: progress.chapters,
      target: progress.targetChapters,
      wordTarget: progress.targetWords,
    },
    days: {
      active: heatmap.filter(
        ({ date, words, settingsOnly }) => month.includes(date) && (words > 0 || settingsOnly),
      ).length,
      streak: recent.streakDays,
      longestStreak: recent.longestStreakDays,
    },
    lastActiveAt: recent.lastActiveAt,
    daysSinceLastWrite: recent.daysSinceLastWrite,
    heatmap,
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
    phase: overview.phase,
    cycle: overview.cycle,
    readiness: overview.readiness,
    recentOutputs: recentOutputs ?? (outputs.length > 0 ? outputs : undefined),
    files: { total: stats.files, counted: stats.counted, truncated: stats.truncated },
    developmentDays: {
      days: overview.developmentDays,
      alternates: overview.developmentDaysAlternates,
    },
    changes: buildChanges(overview),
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

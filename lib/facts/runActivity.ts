import { beijingDateOf, beijingHourOf } from '../../shared/calendar';
import { libraryMentionPlainText } from '../../shared/libraryMentions';
import { withoutSkillKeys } from '../../shared/mentions';
import type { HourBucket, RecentRun, TodayOverview } from '../../shared/records/facts';
import type { RunSummary } from '../../shared/records/run';

export const RECENT_RUNS_LIMIT = 5;
const PROMPT_MAX_LENGTH = 200;

/** What the runs of a work tell about it. */
export interface RunLedger {
  /** The last few runs that changed files, newest first: questions would soon push them out. */
  readonly recentRuns: readonly RecentRun[];
  readonly today: TodayOverview;
  readonly hourBuckets: readonly HourBucket[];
  readonly runCountsByDate: ReadonlyMap<string, number>;
}

/** How much is recorded of a work, and when that last changed. */
export interface RecordedActivity {
  readonly runCount: number;
  readonly artifactCount: number;
  readonly touchedAt: number | undefined;
}

export function latestOf(times: readonly (number | undefined)[]): number | undefined {
  const known = times.filter((time) => time !== undefined);
  return known.length > 0 ? known.reduce((a, b) => Math.max(a, b)) : undefined;
}

/** What was asked for, in one line of a list. */
export function toPromptLine(instruction: string): string {
  const line = libraryMentionPlainText(withoutSkillKeys(instruction)) || instruction;
  return line.length > PROMPT_MAX_LENGTH ? `${line.slice(0, PROMPT_MAX_LENGTH)}…` : line;
}

export function summarizeToday(
  runs: number,
  summaries: readonly Pick<RunSummary, 'durationMs' | 'wordsDelta' | 'changedFiles'>[],
  models: readonly unknown[],
): TodayOverview {
  const sumOf = (field: 'durationMs' | 'wordsDelta') =>
    summaries.reduce((sum, summary) => sum + (summary[field] ?? 0), 0);
  const names = models.map((model) => (typeof model === 'string' ? model.trim() : ''));
  return {
    runs,
    ...(summaries.length > 0 && {
      durationMs: sumOf('durationMs'),
      wordsDelta: sumOf('wordsDelta'),
    }),
    idleRuns: summaries.filter(({ changedFiles }) => changedFiles === 0).length,
    models: [...new Set(names.filter(Boolean))],
  };
}

export function countStarts(
  starts: readonly (string | number)[],
): Pick<RunLedger, 'hourBuckets' | 'runCountsByDate'> {
  const hours = new Array<number>(24).fill(0);
  const runCountsByDate = new Map<string, number>();
  for (const start of starts) {
    const hour = beijingHourOf(start);
    const date = beijingDateOf(start);
    if (!date) continue;
    hours[hour] = (hours[hour] ?? 0) + 1;
    runCountsByDate.set(date, (runCountsByDate.get(date) ?? 0) + 1);
  }
  return { hourBuckets: hours.map((runs, hour) => ({ hour, runs })), runCountsByDate };
}

import type { RunSummary } from '../../../shared/records/run';
import type { RunEvent } from '../../../shared/records/runEvent';
import { manuscriptWordsDelta } from '../../../shared/wordCounts';

export function buildRunSummary(
  runId: string,
  events: readonly RunEvent[],
  failed: boolean,
): RunSummary {
  const endedAt = new Date().toISOString();
  const start = events.find(({ type }) => type === 'accepted') ?? events[0];
  const startedAt = start?.at ?? endedAt;
  const changes = events.filter((event) => event.type === 'file-change');
  return {
    runId,
    startedAt,
    endedAt,
    durationMs: Math.max(0, Date.parse(endedAt) - Date.parse(startedAt)) || 0,
    failed,
    changedFiles: changes.reduce(
      (sum, event) =>
        sum + new Set(event.changes.map(({ path }) => path)).size + (event.unattributedCount ?? 0),
      0,
    ),
    wordsDelta: manuscriptWordsDelta(changes.flatMap((event) => event.changes)),
  };
}

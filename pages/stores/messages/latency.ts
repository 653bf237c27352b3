import { conversationOfKey } from '../../../shared/conversationKey';
import { bridge } from '../../bridge/bridge';

const LATENCY_SCOPE = 'agent-run';

export type LatencyPhase =
  | 'renderer.run.submit'
  | 'renderer.response.start'
  | 'renderer.stream.assistant.first_event'
  | 'renderer.stream.thinking.first_event';

const sentMarks = new Set<string>();

/** Notes in the developer log when a run reached a phase; later arrivals of the same are no news. */
export function markRendererLatency(
  key: string,
  runId: string,
  phase: LatencyPhase,
  data: Readonly<Record<string, unknown>>,
): void {
  const mark = `${runId}:${phase}`;
  if (sentMarks.has(mark)) return;
  sentMarks.add(mark);
  bridge
    .markLatency({
      scope: LATENCY_SCOPE,
      phase,
      runId,
      ...conversationOfKey(key),
      data,
    })
    .catch(() => {});
}

export function forgetLatencyMarks(runId: string): void {
  for (const mark of sentMarks) if (mark.startsWith(`${runId}:`)) sentMarks.delete(mark);
}

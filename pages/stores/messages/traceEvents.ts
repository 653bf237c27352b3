import { type ModelTraceItem, type RunEvent, traceItemsOf } from '../../../shared/records/runEvent';

const isTrace = (event: RunEvent) => event.type === 'model-trace';

/** Each step of the agent stands once: in its first place, in its newest state. */
function placeStepsOnce(events: readonly RunEvent[]): RunEvent[] {
  const latest = new Map(traceItemsOf(events).map((item) => [item.id, item]));
  const placed: RunEvent[] = [];
  for (const event of events) {
    if (!isTrace(event)) {
      placed.push(event);
      continue;
    }
    const items: ModelTraceItem[] = [];
    for (const { id } of event.items) {
      const item = latest.get(id);
      if (item) items.push(item);
      latest.delete(id);
    }
    if (items.length > 0) placed.push({ ...event, items });
  }
  return placed;
}

export const appendMessageEvent = (events: readonly RunEvent[], event: RunEvent): RunEvent[] =>
  isTrace(event) ? placeStepsOnce([...events, event]) : [...events, event];

/** Whether one text goes on where the other ends: the same thought, seen earlier and later. */
export const isSameThought = (a: string, b: string): boolean =>
  a !== '' && b !== '' && (a.startsWith(b) || b.startsWith(a));

/** Joins what the thread has seen live with the events that the finished run hands over. */
export function mergeRunEvents(
  current: readonly RunEvent[],
  final: readonly RunEvent[],
): readonly RunEvent[] {
  if (current.length === 0) return final;
  if (final.length === 0) return current;
  const thoughts = traceItemsOf(current).filter(({ kind }) => kind === 'thinking');
  const isNewStep = ({ kind, text = '' }: ModelTraceItem) =>
    kind !== 'thinking' || !thoughts.some((thought) => isSameThought(thought.text ?? '', text));
  const seen = new Set(current.filter((event) => !isTrace(event)).map((e) => JSON.stringify(e)));
  const added = final.flatMap((event): RunEvent[] => {
    if (isTrace(event)) return [{ ...event, items: event.items.filter(isNewStep) }];
    return seen.has(JSON.stringify(event)) ? [] : [event];
  });
  return placeStepsOnce([...current, ...added]);
}

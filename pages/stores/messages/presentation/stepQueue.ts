import type { ModelTraceItem } from '../../../../shared/records/runEvent';
import type { GrowingReply, Unrolling } from './growingReply';

interface Step {
  readonly at: string;
  readonly item: ModelTraceItem;
}

export interface StepQueue extends Unrolling {
  add(key: string, at: string, items: readonly ModelTraceItem[]): void;
}

const isSameStep = (shown: ModelTraceItem | undefined, item: ModelTraceItem) =>
  shown !== undefined &&
  shown.status === item.status &&
  shown.output === item.output &&
  shown.text === item.text;

/** The agent's steps appear one after the other, the first at once. */
export function stepQueue(
  reply: GrowingReply,
  schedule: () => void,
  onShown: (key: string) => void,
): StepQueue {
  const queues = new Map<string, readonly Step[]>();

  const showNext = (key: string) => {
    const [next, ...rest] = queues.get(key) ?? [];
    if (rest.length > 0) queues.set(key, rest);
    else queues.delete(key);
    if (next) reply.writeItem(key, next.at, next.item);
    if (rest.length === 0) onShown(key);
  };

  return {
    add(key, at, items) {
      const shown = new Map(reply.items(key).map((item) => [item.id, item] as const));
      // The finished run brings every step again: what stands there already need not wait in line.
      const added = items.filter((item) => !isSameStep(shown.get(item.id), item));
      if (added.length === 0) return;
      const before = queues.get(key);
      queues.set(key, [...(before ?? []), ...added.map((item) => ({ at, item }))]);
      if (!before) showNext(key);
      schedule();
    },
    step: () => [...queues.keys()].forEach(showNext),
    hasWaiting: (key) => queues.has(key),
    isBusy: () => queues.size > 0,
    showAll(key) {
      for (const { at, item } of queues.get(key) ?? []) reply.writeItem(key, at, item);
      queues.delete(key);
    },
    forget: (key) => void (key === undefined ? queues.clear() : queues.delete(key)),
  };
}

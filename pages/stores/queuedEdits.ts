import { create } from 'zustand';
import { editKey } from '../../shared/messageQueue';
import type { QueuedMessage } from '../../shared/records/messageQueue';

/** What waiting messages are to say once their author has finished. Until then they are held back. */
export const useQueuedEdits = create<Readonly<Record<string, string | undefined>>>()(() => ({}));

export const isEdited = (message: QueuedMessage): boolean =>
  useQueuedEdits.getState()[editKey(message)] !== undefined;

/** What was meant for a message that was sent or deleted is meant for nothing. */
export function forgetOtherEdits(waiting: readonly QueuedMessage[]): void {
  const keys = new Set(waiting.map(editKey));
  const left = Object.entries(useQueuedEdits.getState()).filter(
    ([key, text]) => text !== undefined && !keys.has(key),
  );
  if (left.length === 0) return;
  useQueuedEdits.setState(Object.fromEntries(left.map(([key]) => [key, undefined])));
}

import { once } from 'node:events';

/** Conversations that a run is working in, each with the promise that it has left. */
const occupied = new Map<string, Promise<void>>();

export const isOccupied = (key: string): boolean => occupied.has(key);

/**
 * Lets one run at a time into a conversation, whose agent keeps one thread. Answers how to leave it;
 * an abort ends the wait.
 */
export async function enterConversation(key: string, signal: AbortSignal): Promise<() => void> {
  for (let other = occupied.get(key); other; other = occupied.get(key)) {
    signal.throwIfAborted();
    const wait = new AbortController();
    await Promise.race([other, once(signal, 'abort', { signal: wait.signal }).catch(() => {})]);
    wait.abort();
  }
  signal.throwIfAborted();
  let announce = () => {};
  occupied.set(key, new Promise((resolve) => (announce = resolve)));
  return () => {
    occupied.delete(key);
    announce();
  };
}

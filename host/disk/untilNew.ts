import { setTimeout as pause } from 'node:timers/promises';

/** How often the disk is looked at for a window that waits. */
const LOOK_MS = 2000;
/** Then the window asks anew, if it is still there. */
const LOOKS = 15;

/** Who waits for news of each subject. */
const waiting = new Map<string, AbortController>();

/**
 * Looks at once, and every other second again as long as there is nothing new: a window at rest
 * neither asks nor hears anything. Another question on the subject ends the waiting.
 */
export async function untilNew<T>(
  subject: string,
  look: () => Promise<T>,
  isNew: (answer: T) => boolean,
): Promise<T> {
  waiting.get(subject)?.abort();
  const own = new AbortController();
  waiting.set(subject, own);
  const { signal } = own;
  try {
    for (let looks = 1; ; looks++) {
      const answer = await look();
      if (isNew(answer) || looks === LOOKS || signal.aborted) return answer;
      await pause(LOOK_MS, undefined, { ref: false, signal }).catch(() => {});
      if (signal.aborted) return answer;
    }
  } finally {
    if (waiting.get(subject) === own) waiting.delete(subject);
  }
}

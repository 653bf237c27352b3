import { useEffect, useRef, useState } from 'react';

interface Reading<T> {
  readonly phase: 'idle' | 'loading' | 'ready' | 'error';
  readonly value?: T;
  /** What went wrong. */
  readonly reason?: unknown;
}

/**
 * Reads what a view shows, and reads it again with every new version. What was read of the same subject
 * stands until then, so that nothing flickers. Null reads nothing.
 */
export function useReading<T>(
  read: () => Promise<T>,
  subject: unknown = '',
  version?: unknown,
): Reading<T> {
  const [done, setDone] = useState<Reading<T> & { readonly subject: unknown }>();
  const reading = useRef(read);
  reading.current = read;
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new version is to be read.
  useEffect(() => {
    if (subject === null) return;
    let isLate = false;
    reading.current().then(
      (value) => isLate || setDone({ subject, phase: 'ready', value }),
      (reason) => isLate || setDone({ subject, phase: 'error', reason }),
    );
    return () => {
      isLate = true;
    };
  }, [subject, version]);
  if (subject === null) return { phase: 'idle' };
  return done && done.subject === subject ? done : { phase: 'loading' };
}

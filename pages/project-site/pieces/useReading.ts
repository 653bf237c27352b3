import { useEffect, useRef, useState } from 'react';

interface Reading<T> {
  readonly phase: 'idle' | 'loading' | 'ready' | 'error';
  readonly value?: T;
}

/**
 * Reads what a page shows, and reads it again with every new version. What was read of the same subject
 * stands until then, so that nothing flickers. Null reads nothing.
 */
export function useReading<T>(
  subject: string | null,
  version: unknown,
  read: () => Promise<T>,
): Reading<T> {
  const [done, setDone] = useState<Reading<T> & { readonly subject: string }>();
  const reading = useRef(read);
  reading.current = read;
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new version is to be read.
  useEffect(() => {
    if (subject === null) return;
    let isLate = false;
    reading.current().then(
      (value) => isLate || setDone({ subject, phase: 'ready', value }),
      () => isLate || setDone({ subject, phase: 'error' }),
    );
    return () => {
      isLate = true;
    };
  }, [subject, version]);
  if (subject === null) return { phase: 'idle' };
  return done?.subject === subject ? done : { phase: 'loading' };
}

import { useEffect, useState } from 'react';
import type { RunEvent } from '../../../shared/records/runEvent';
import { hasPendingAskUser } from './questions';

const APPEARS_AFTER = 600;

/** A question that is settled at once never shows its card; one that is shown stays until then. */
export function usePendingQuestionVisible(events: readonly RunEvent[]): boolean {
  const isPending = hasPendingAskUser(events);
  const [isVisible, setIsVisible] = useState(false);
  if (!isPending && isVisible) setIsVisible(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: every new event starts the wait again.
  useEffect(() => {
    if (!isPending || isVisible) return;
    const timer = setTimeout(() => setIsVisible(true), APPEARS_AFTER);
    return () => clearTimeout(timer);
  }, [isPending, isVisible, events]);
  return isPending && isVisible;
}

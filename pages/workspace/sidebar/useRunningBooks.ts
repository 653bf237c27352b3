import { useEffect } from 'react';
import { useDeconstructionRunsStore } from '../../stores/deconstructionRunsStore';

const REFRESH_EVERY = 5000;

/** The books that are being taken apart; a window at rest asks for them once. */
export function useRunningBooks() {
  const { activeRuns, refreshActiveRuns } = useDeconstructionRunsStore();
  const isAtWork = activeRuns.length > 0;
  useEffect(() => {
    void refreshActiveRuns();
  }, [refreshActiveRuns]);
  useEffect(() => {
    if (!isAtWork) return;
    const timer = setInterval(refreshActiveRuns, REFRESH_EVERY);
    return () => clearInterval(timer);
  }, [isAtWork, refreshActiveRuns]);
  return activeRuns;
}

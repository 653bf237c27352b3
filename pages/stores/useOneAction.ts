import { useState } from 'react';
import { errorText } from './errorText';

/** For a view that lets its author do one thing at a time, and says what went wrong with the last. */
export function useOneAction() {
  const [isBusy, setIsBusy] = useState(false);
  const [error, setError] = useState('');
  /** Answers whether it has worked. `otherwise` speaks for a failure without words. */
  const act = async (action: () => Promise<unknown>, otherwise?: string): Promise<boolean> => {
    setIsBusy(true);
    setError('');
    try {
      await action();
      return true;
    } catch (reason) {
      setError(errorText(reason, otherwise));
      return false;
    } finally {
      setIsBusy(false);
    }
  };
  return { isBusy, error, act };
}

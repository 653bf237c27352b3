import { useState } from 'react';
import { errorText } from './errorText';

/** For a view that lets its author do one thing at a time, and says what went wrong with the last. */
export function useOneAction() {
  const [isBusy, setIsBusy] = useState(false);
  const [error, setError] = useState('');
  const act = async (action: () => Promise<unknown>): Promise<void> => {
    setIsBusy(true);
    setError('');
    try {
      await action();
    } catch (reason) {
      setError(errorText(reason));
    } finally {
      setIsBusy(false);
    }
  };
  return { isBusy, error, act };
}

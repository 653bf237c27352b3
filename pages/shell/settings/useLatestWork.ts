import { useCallback, useRef, useState } from 'react';
import { errorText } from '../../stores/errorText';
import type { WorkOutcome } from './WorkMessage';

/** The calls behind a form. Only the one that began last says how it went. */
export function useLatestWork<Kind extends string>() {
  const [busy, setBusy] = useState<Kind>();
  const [outcome, setOutcome] = useState<WorkOutcome>();
  const latest = useRef(0);

  const work = useCallback(
    async <Answer>(
      kind: Kind,
      call: () => Promise<Answer>,
      onAnswer: (answer: Answer) => void,
    ): Promise<void> => {
      latest.current += 1;
      const id = latest.current;
      const isLatest = () => id === latest.current;
      setBusy(kind);
      setOutcome(undefined);
      try {
        const answer = await call();
        if (isLatest()) onAnswer(answer);
      } catch (error) {
        if (isLatest()) setOutcome({ tone: 'danger', text: errorText(error) });
      } finally {
        if (isLatest()) setBusy(undefined);
      }
    },
    [],
  );

  /** Whoever asked is gone: what is still on its way no longer counts. */
  const drop = useCallback(() => {
    latest.current += 1;
    setBusy(undefined);
  }, []);

  return { busy, outcome, setOutcome, work, drop };
}

import { useEffect, useRef, useState } from 'react';
import type { DetectResult } from '../../../shared/records/account';
import { bridge } from '../../bridge/bridge';
import { useCreditBalance } from '../../stores/creditBalance';
import { errorText } from '../../stores/errorText';

/** One detection at a time. What comes back after the text has changed is dropped. */
export function useDetection() {
  const [result, setResult] = useState<DetectResult>();
  const [isRunning, setRunning] = useState(false);
  const [error, setError] = useState('');
  const generation = useRef(0);
  const forget = () => {
    generation.current += 1;
    setResult(undefined);
    setRunning(false);
  };
  useEffect(
    () => () => {
      generation.current += 1;
    },
    [],
  );
  const detect = async (text: string) => {
    forget();
    const own = generation.current;
    setError('');
    setRunning(true);
    try {
      const answer = await bridge.runDetect(text);
      if (own === generation.current) setResult(answer);
    } catch (reason) {
      if (own === generation.current) setError(errorText(reason, '检测失败，请稍后重试'));
    }
    // It is paid for, whether or not anybody still waits for it.
    useCreditBalance.getState().onBalanceChanged();
    if (own === generation.current) setRunning(false);
  };
  return { result, isRunning, error, detect, forget };
}

/** The credits that are known to be left. A reading that fails changes nothing. */
export function useAvailableCredits(): number {
  const known = useCreditBalance(({ available }) => available);
  const [available, setAvailable] = useState(known ?? 0);
  if (known !== null && known !== available) setAvailable(known);
  useEffect(() => useCreditBalance.getState().onBalanceChanged(), []);
  return available;
}

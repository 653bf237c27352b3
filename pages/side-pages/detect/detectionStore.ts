import { useEffect, useState } from 'react';
import { create } from 'zustand';
import type { DetectResult } from '../../../shared/records/account';
import { bridge } from '../../bridge/bridge';
import { signedInUserId, useAuthStore } from '../../stores/authStore';
import { useCreditBalance } from '../../stores/creditBalance';
import { errorText } from '../../stores/errorText';

interface DetectionStore {
  /** What stands in the field. */
  readonly text: string;
  /** By the text that was rated. Each is paid for: a slip of the hand or a look elsewhere must not cost it. */
  readonly results: Readonly<Record<string, DetectResult>>;
  readonly running: readonly string[];
  readonly error: string;
}

const nothing: DetectionStore = { text: '', results: {}, running: [], error: '' };

export const useDetectionStore = create<DetectionStore>()(() => nothing);

// What one author has written and paid for is no business of the next.
let userId = signedInUserId();
useAuthStore.subscribe(() => {
  const now = signedInUserId() ?? userId;
  if (userId && now !== userId) useDetectionStore.setState(nothing);
  userId = now;
});

export async function detect(text: string): Promise<void> {
  const { getState: get, setState: change } = useDetectionStore;
  change({ running: [...get().running, text], error: '' });
  const outcome = await bridge.runDetect(text).then(
    (result) => ({ results: { ...get().results, [text]: result } }),
    (reason) => ({ error: errorText(reason, '检测失败，请稍后重试') }),
  );
  // Somebody else may have signed in meanwhile.
  const { running } = get();
  if (running.includes(text)) {
    change({ ...outcome, running: running.filter((other) => other !== text) });
  }
  useCreditBalance.getState().onBalanceChanged();
}

/** The credits that are known to be left. A reading that fails changes nothing. */
export function useAvailableCredits(): number {
  const known = useCreditBalance(({ available }) => available);
  const [available, setAvailable] = useState(known ?? 0);
  if (known !== null && known !== available) setAvailable(known);
  useEffect(() => useCreditBalance.getState().onBalanceChanged(), []);
  return available;
}

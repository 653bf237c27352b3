import { create } from 'zustand';
import type { CreditBalance } from '../../shared/records/credits';
import { bridge } from '../bridge/bridge';
import { useAuthStore } from './authStore';
import { useSettingsStore } from './settingsStore';

interface CreditBalanceStore {
  /** The credits that the author can spend; null while they are not known. */
  readonly available: number | null;
  /** Takes a balance that somebody has just read, or reads it. */
  onBalanceChanged(balance?: CreditBalance): void;
  /** Forgets whose balance it was. */
  reset(): void;
}

let lastChange = 0;

export const useCreditBalance = create<CreditBalanceStore>()((set) => {
  const refresh = async (change: number) => {
    const answer = await bridge.getCreditBalance().catch((error) => {
      if (change === lastChange) useAuthStore.getState().handleAuthenticationFailure(error);
    });
    if (change === lastChange) set({ available: answer?.available ?? null });
  };
  return {
    available: null,
    onBalanceChanged(balance) {
      lastChange += 1;
      if (balance) set({ available: balance.available });
      else void refresh(lastChange);
    },
    reset() {
      lastChange += 1;
      set({ available: null });
    },
  };
});

/** Finds out whether today's check-in is still open. Nobody is told when that fails. */
export async function refreshDailyCheckin(): Promise<void> {
  const status = await bridge.getDailyCheckinStatus().catch(() => undefined);
  if (status) {
    const isPending = !status.checkedIn && status.points > 0;
    useSettingsStore.getState().setDailyCheckinPending(isPending);
  }
}

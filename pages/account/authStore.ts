import { create } from 'zustand';
import type { DesktopAuthState } from '../../shared/records/account';
import { bridge } from '../bridge/bridge';

interface AuthStore {
  readonly state: DesktopAuthState;
  ensureSignedIn(message?: string): Promise<boolean>;
  handleAuthenticationFailure(error: unknown): boolean;
}

/** The author's sign-in state, as far as sending a message needs it. */
export const useAuthStore = create<AuthStore>()((set, get) => ({
  state: { status: 'loading' },
  async ensureSignedIn() {
    if (get().state.status !== 'signed-in') set({ state: await bridge.getDesktopAuthState() });
    return get().state.status === 'signed-in';
  },
  handleAuthenticationFailure: () => false,
}));

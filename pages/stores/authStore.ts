import { create } from 'zustand';
import type { DesktopAuthState, LoginMethod } from '../../shared/records/account';
import { bridge } from '../bridge/bridge';
import { track } from './analytics';
import { errorText } from './errorText';
import { toast } from './toastStore';

const DEFAULT_PROMPT = '此功能需要登录 Inkloom 账号。登录后即可继续使用。';
const SESSION_ENDED = '登录状态已失效，请重新登录';
const POLL_MS = 1000;

interface AuthStore {
  readonly initialized: boolean;
  readonly state: DesktopAuthState;
  readonly loginPromptOpen: boolean;
  readonly loginPromptMessage: string;
  initialize(): void;
  refresh(): Promise<DesktopAuthState>;
  /** Whether the author is signed in now; if not, they are asked to, with this message. */
  requireSignedIn(message?: string): boolean;
  /** The same, after the account service has been asked once more. */
  ensureSignedIn(message?: string): Promise<boolean>;
  signIn(method?: LoginMethod, source?: string): Promise<void>;
  signOut(): Promise<void>;
  /** Looks after the sign-in when an error speaks of it. */
  handleAuthenticationFailure(error: unknown): void;
  closeLoginPrompt(): void;
}

const OF_SIGN_IN =
  /\b401\b|invalid[_\s-]?token|请先登录|登录状态.*失效|登录已失效|访问令牌.*(?:无效|过期)/is;

export function authStatePatch(state: DesktopAuthState): Partial<AuthStore> {
  if (state.status === 'signed-in') {
    return { state, loginPromptMessage: DEFAULT_PROMPT, loginPromptOpen: false };
  }
  if (state.status === 'signed-out' && state.reason) {
    return { state, loginPromptMessage: state.reason, loginPromptOpen: true };
  }
  return { state };
}

let signInPoll: ReturnType<typeof setInterval> | undefined;
let firstReward: 'open' | 'asked' | 'settled' = 'open';

async function claimFirstLoginReward(): Promise<void> {
  if (firstReward !== 'open') return;
  firstReward = 'asked';
  try {
    const { granted, points } = await bridge.claimFirstReward();
    firstReward = 'settled';
    if (!granted || points <= 0) return;
    toast.success(`已到账 ${points} 点算力`);
    track('first_login_reward_granted', { points });
  } catch {
    // The next time that someone is signed in asks again.
    firstReward = 'open';
  }
}

function stopPoll(): void {
  clearInterval(signInPoll);
  signInPoll = undefined;
}

/** Who is signed in, and the question to sign in wherever an account is needed. */
export const useAuthStore = create<AuthStore>()((set, get) => {
  const followState = (state: DesktopAuthState) => {
    if (state.status === 'signing-in') signInPoll ??= setInterval(() => get().refresh(), POLL_MS);
    else stopPoll();
    if (state.status === 'signed-in') void claimFirstLoginReward();
  };
  const apply = (state: DesktopAuthState) => {
    set(authStatePatch(state));
    followState(state);
  };
  const fail = (error: unknown, fallback: string): DesktopAuthState => {
    const state = { status: 'error', error: errorText(error, fallback) } as const;
    stopPoll();
    set({ state });
    return state;
  };
  const prompt = (loginPromptMessage = DEFAULT_PROMPT) => {
    set({ loginPromptMessage, loginPromptOpen: true });
    return false;
  };

  return {
    initialized: false,
    state: { status: 'loading' },
    loginPromptOpen: false,
    loginPromptMessage: DEFAULT_PROMPT,

    initialize() {
      if (get().initialized) return;
      set({ initialized: true });
      bridge.onDesktopAuthStateChange(apply);
      const refreshWhenSeen = () => {
        if (document.visibilityState === 'visible') void get().refresh();
      };
      window.addEventListener('focus', refreshWhenSeen);
      document.addEventListener('visibilitychange', refreshWhenSeen);
      void get().refresh();
    },

    async refresh() {
      try {
        const state = await bridge.getDesktopAuthState();
        apply(state);
        return state;
      } catch (error) {
        return fail(error, '读取登录状态失败');
      }
    },

    requireSignedIn: (message) => get().state.status === 'signed-in' || prompt(message),

    ensureSignedIn: async (message) =>
      get().state.status === 'signed-in' ||
      (await get().refresh()).status === 'signed-in' ||
      prompt(message),

    async signIn(method = 'wechat', source = 'account_menu') {
      const startedAt = Date.now();
      track('auth_login_started', { source });
      try {
        const state = await bridge.startDesktopAuthLogin(method);
        const isUnderWay = state.status === 'signing-in' || state.status === 'signed-in';
        set({ ...authStatePatch(state), loginPromptOpen: !isUnderWay });
        followState(state);
        if (state.status === 'signed-in') {
          track('auth_login_succeeded', { durationMs: Date.now() - startedAt });
        }
      } catch (error) {
        fail(error, '无法打开登录页面');
        const durationMs = Date.now() - startedAt;
        track('auth_login_failed', { durationMs, errorCode: 'login_failed' });
      }
    },

    async signOut() {
      stopPoll();
      firstReward = 'open';
      try {
        set({ state: await bridge.signOutDesktopAuth(), loginPromptOpen: false });
        track('auth_logout', { result: 'success' });
      } catch (error) {
        fail(error, '退出登录失败');
        track('auth_logout', { result: 'error' });
      }
    },

    handleAuthenticationFailure(error) {
      if (!OF_SIGN_IN.test(errorText(error))) return;
      // Such words may be those of a model's own key, or of a chapter 401. The account service alone
      // knows: where it refuses the next question, the session ends with its reason.
      if (signedInUserId()) bridge.getCreditBalance().catch(() => {});
      else prompt(`${SESSION_ENDED}后继续。`);
    },

    closeLoginPrompt: () => set({ loginPromptOpen: false }),
  };
});

const userIdOf = ({ state }: Pick<AuthStore, 'state'>): string | undefined =>
  state.status === 'signed-in' ? state.user.id : undefined;

export const signedInUserId = () => userIdOf(useAuthStore.getState());
export const useSignedInUserId = () => useAuthStore(userIdOf);

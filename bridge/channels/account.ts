import type {
  AccountReply,
  AccountRequest,
  AccountUser,
  DesktopAuthState,
} from '../../shared/records/account';
import { push, request } from '../contract';

export const authChannels = {
  getDesktopAuthState: request<() => DesktopAuthState>('auth:getState'),
  onDesktopAuthStateChange: push<DesktopAuthState>('auth:stateChanged'),
};

/** Work that the host passes by name to the account client in the main window's pages. */
export const accountWorkChannels = {
  startDesktopAuthLogin: request<(method?: string) => DesktopAuthState>('auth:startLogin'),
  signOutDesktopAuth: request<() => DesktopAuthState>('auth:signOut'),
  updateDesktopProfile:
    request<(patch: Readonly<Record<string, unknown>>) => AccountUser>('profile:update'),
  uploadDesktopAvatar:
    request<(bytes: Uint8Array, mimeType: string) => AccountUser>('profile:uploadAvatar'),
  removeDesktopAvatar: request<() => AccountUser>('profile:removeAvatar'),
  getCreditBalance: request<() => unknown>('credits:balance'),
  listCreditLedger:
    request<(page?: number, pageSize?: number, filter?: string, scope?: string) => unknown>(
      'credits:ledger',
    ),
  getRunUsage:
    request<(runIds: readonly string[]) => Readonly<Record<string, number>>>('credits:run-usage'),
  listCreditRuns: request<(page?: number, pageSize?: number) => unknown>('credits:runs'),
  getAiChatModels: request<() => unknown>('ai:chatModels'),
  claimDailyCheckin: request<() => unknown>('dailyCheckin:claim'),
  getDailyCheckinStatus: request<() => unknown>('dailyCheckin:status'),
  claimFirstReward: request<() => unknown>('firstReward:claim'),
  getRewardTasks: request<() => unknown>('rewards:tasks'),
  recordInvitationMessage: request<() => unknown>('invitations:message'),
  recordInvitationPrompt: request<(input: unknown) => unknown>('invitations:prompt'),
  redeemInvitationCode: request<(inviteCode: string) => unknown>('invitations:redeem'),
  getInvitationStatus: request<() => unknown>('invitations:status'),
  getUserPreference: request<(key: string) => unknown>('preferences:get'),
  saveUserPreference: request<(key: string, value: unknown) => unknown>('preferences:set'),
  runDetect: request<(text: string) => unknown>('detect:run'),
};

/** The methods of `inkloomAccountHost`; `account:reply` and `account:callbackHandled` are sent by its two subscriptions. */
export const accountHostChannels = {
  readBundledAccountSession: request<() => string | null>('account:bundledSession'),
  readLegacyAccountSession: request<() => unknown>('account:legacy'),
  clearLegacyAccountSession: request<() => void>('account:clearLegacy'),
  openAccountLogin: request<(url: string) => void>('account:openLogin'),
  publishAccountState: request<(state: DesktopAuthState) => void>('account:state'),
  accountReady: request<() => void>('account:ready'),
  reply: request<(reply: AccountReply) => void>('account:reply'),
  callbackHandled: request<(url: string) => void>('account:callbackHandled'),
  onRequest: push<AccountRequest>('account:request'),
  onCallback: push<string>('account:callback'),
};

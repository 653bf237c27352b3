import type {
  AccountReply,
  AccountRequest,
  AccountSecrets,
  DesktopAuthState,
  ServiceReply,
} from '../../shared/records/account';
import type { AccountOperations } from '../../shared/records/accountOperations';
import { pageRequest, push, request } from '../contract';

/** Who is signed in. */
export const authChannels = {
  getDesktopAuthState: request<() => DesktopAuthState>('auth:getState'),
  onDesktopAuthStateChange: push<DesktopAuthState>('auth:stateChanged'),
};

const work = <Name extends keyof AccountOperations>(clientName: Name, channel: string) => ({
  ...request<AccountOperations[Name]>(channel),
  clientName,
});

/**
 * Work that the host passes on to the account client in the main window's pages. Each row also says
 * under which name the client does it; both sides make their functions from these rows.
 */
export const accountWorkChannels = {
  startDesktopAuthLogin: work('startDesktopAuthLogin', 'auth:startLogin'),
  signOutDesktopAuth: work('signOutDesktopAuth', 'auth:signOut'),
  updateDesktopProfile: work('updateDesktopProfile', 'profile:update'),
  uploadDesktopAvatar: work('uploadDesktopAvatar', 'profile:uploadAvatar'),
  removeDesktopAvatar: work('removeDesktopAvatar', 'profile:removeAvatar'),
  getCreditBalance: work('getDesktopCreditBalance', 'credits:balance'),
  listCreditLedger: work('listDesktopCreditLedger', 'credits:ledger'),
  getRunUsage: work('getDesktopRunUsage', 'credits:run-usage'),
  listCreditRuns: work('listDesktopCreditRuns', 'credits:runs'),
  getAiChatModels: work('getDesktopAiChatModels', 'ai:chatModels'),
  claimDailyCheckin: work('claimDesktopDailyCheckin', 'dailyCheckin:claim'),
  getDailyCheckinStatus: work('getDesktopDailyCheckinStatus', 'dailyCheckin:status'),
  claimFirstReward: work('claimDesktopFirstReward', 'firstReward:claim'),
  getRewardTasks: work('getDesktopRewardTasks', 'rewards:tasks'),
  recordInvitationMessage: work('recordDesktopInvitationMessage', 'invitations:message'),
  recordInvitationPrompt: work('recordDesktopInvitationPrompt', 'invitations:prompt'),
  redeemInvitationCode: work('redeemDesktopInvitationCode', 'invitations:redeem'),
  getInvitationStatus: work('getDesktopInvitationStatus', 'invitations:status'),
  getUserPreference: work('getDesktopUserPreference', 'preferences:get'),
  saveUserPreference: work('saveDesktopUserPreference', 'preferences:set'),
  runDetect: work('runDesktopDetect', 'detect:run'),
};

/** The methods of `inkloomAccountHost`, for the account client. The host asks it things, too. */
export const accountHostChannels = {
  readBundledAccountSession: pageRequest<() => string | null>('account:bundledSession'),
  /** As an earlier version stored it; the client checks what it is. */
  readLegacyAccountSession: request<() => unknown>('account:legacy'),
  clearLegacyAccountSession: request<() => void>('account:clearLegacy'),
  readAccountSecrets: request<() => AccountSecrets>('account:secrets'),
  saveAccountSecrets: request<(secrets: AccountSecrets) => void>('account:saveSecrets'),
  openAccountLogin: request<(url: string) => void>('account:openLogin'),
  publishAccountState: request<(state: DesktopAuthState) => void>('account:state'),
  /** Asks the service for what costs credit. The browser sends a request again when an old connection breaks. */
  postOnce:
    request<(path: string, token: string, body: string) => ServiceReply>('account:postOnce'),
  accountReady: pageRequest<() => void>('account:ready'),

  // These four stand behind the two subscriptions, which send the replies themselves.
  reply: pageRequest<(reply: AccountReply) => void>('account:reply'),
  callbackHandled: request<(url: string) => void>('account:callbackHandled'),
  onRequest: push<AccountRequest>('account:request'),
  onCallback: push<string>('account:callback'),
};

import { type PageAccountClient, provideAccountClient } from '../bridge/targets';
import { accountOperations } from './accountOperations';
import { onDesktopAuthStateChange, restoreSession } from './session';
import { handleAccountCallback } from './signIn';

/** The same operations under the names by which the pages know them. */
const pageClient: PageAccountClient = {
  onDesktopAuthStateChange,
  getDesktopAuthState: accountOperations.getDesktopAuthState,
  startDesktopAuthLogin: accountOperations.startDesktopAuthLogin,
  signOutDesktopAuth: accountOperations.signOutDesktopAuth,
  updateDesktopProfile: accountOperations.updateDesktopProfile,
  uploadDesktopAvatar: accountOperations.uploadDesktopAvatar,
  removeDesktopAvatar: accountOperations.removeDesktopAvatar,
  getFeatureUpdates: accountOperations.getDesktopFeatureUpdates,
  getAiChatModels: accountOperations.getDesktopAiChatModels,
  getUserPreference: accountOperations.getDesktopUserPreference,
  saveUserPreference: accountOperations.saveDesktopUserPreference,
  runDetect: accountOperations.runDesktopDetect,
  getCreditBalance: accountOperations.getDesktopCreditBalance,
  listCreditLedger: accountOperations.listDesktopCreditLedger,
  listCreditRuns: accountOperations.listDesktopCreditRuns,
  getRunUsage: accountOperations.getDesktopRunUsage,
  getDailyCheckinStatus: accountOperations.getDesktopDailyCheckinStatus,
  claimDailyCheckin: accountOperations.claimDesktopDailyCheckin,
  claimFirstReward: accountOperations.claimDesktopFirstReward,
  getRewardTasks: accountOperations.getDesktopRewardTasks,
  getInvitationStatus: accountOperations.getDesktopInvitationStatus,
  redeemInvitationCode: accountOperations.redeemDesktopInvitationCode,
  recordInvitationMessage: accountOperations.recordDesktopInvitationMessage,
  recordInvitationPrompt: accountOperations.recordDesktopInvitationPrompt,
};

/** Does one of the operations for the host, by its exact name. */
export async function serveHost(name: string, args: readonly unknown[]): Promise<unknown> {
  if (!Object.hasOwn(accountOperations, name)) throw new Error('不支持的账号请求');
  const operation = accountOperations[name as keyof typeof accountOperations];
  return (operation as (...args: readonly unknown[]) => unknown)(...args);
}

/** Takes the account over: from here on pages and host reach the service through this client. */
export async function initializeAccountClient(): Promise<void> {
  provideAccountClient(pageClient);
  await restoreSession();
  const host = window.inkloomAccountHost;
  host?.onAccountCallback(handleAccountCallback);
  host?.onAccountRequest(serveHost);
  await host?.accountReady();
}

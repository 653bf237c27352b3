import type { accountWorkChannels } from '../../bridge/channels/account';
import type { Served } from '../../bridge/contract';
import type { AccountOperations } from '../../shared/records/accountOperations';
import type { Page } from '../pages';
import { callFrontendAccount } from './frontendAccountHost';

const forward =
  <Name extends keyof AccountOperations>(name: Name) =>
  (...args: Parameters<AccountOperations[Name]>) =>
    callFrontendAccount(name, ...args);

export const accountWorkHandlers: Served<typeof accountWorkChannels, Page> = {
  startDesktopAuthLogin: forward('startDesktopAuthLogin'),
  signOutDesktopAuth: forward('signOutDesktopAuth'),
  updateDesktopProfile: forward('updateDesktopProfile'),
  uploadDesktopAvatar: forward('uploadDesktopAvatar'),
  removeDesktopAvatar: forward('removeDesktopAvatar'),
  getCreditBalance: forward('getDesktopCreditBalance'),
  listCreditLedger: forward('listDesktopCreditLedger'),
  getRunUsage: forward('getDesktopRunUsage'),
  listCreditRuns: forward('listDesktopCreditRuns'),
  getAiChatModels: forward('getDesktopAiChatModels'),
  claimDailyCheckin: forward('claimDesktopDailyCheckin'),
  getDailyCheckinStatus: forward('getDesktopDailyCheckinStatus'),
  claimFirstReward: forward('claimDesktopFirstReward'),
  getRewardTasks: forward('getDesktopRewardTasks'),
  recordInvitationMessage: forward('recordDesktopInvitationMessage'),
  recordInvitationPrompt: forward('recordDesktopInvitationPrompt'),
  redeemInvitationCode: forward('redeemDesktopInvitationCode'),
  getInvitationStatus: forward('getDesktopInvitationStatus'),
  getUserPreference: forward('getDesktopUserPreference'),
  saveUserPreference: forward('saveDesktopUserPreference'),
  runDetect: forward('runDesktopDetect'),
};

/** For the host's own use: the cloud import, and the reports of failed runs. */
export const listDesktopCloudProjects = forward('listDesktopCloudProjects');
export const confirmDesktopProjectSync = forward('confirmDesktopProjectSync');
export const fetchDesktopProjectPackage = forward('fetchDesktopProjectPackage');
export const submitDesktopDiagnosticReport = forward('submitDesktopDiagnosticReport');

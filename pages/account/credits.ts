import type { AccountOperations } from '../../shared/records/accountOperations';
import { post, sessionRequest, withJson } from './sessionRequest';

const queryOf = (fields: Readonly<Record<string, string | number>>) =>
  new URLSearchParams(Object.entries(fields).map(([name, value]) => [name, String(value)]));

export const creditOperations = {
  getDesktopCreditBalance: () => sessionRequest('/api/credits/balance'),
  listDesktopCreditLedger: (page = 1, pageSize = 20, filter = 'all', scope = 'all') =>
    sessionRequest(`/api/credits/ledger?${queryOf({ page, pageSize, filter, scope })}`),
  listDesktopCreditRuns: (page = 1, pageSize = 20) =>
    sessionRequest(`/api/credits/runs?${queryOf({ page, pageSize })}`),
  getDesktopDailyCheckinStatus: () => sessionRequest('/api/daily-checkin'),
  claimDesktopDailyCheckin: () => sessionRequest('/api/daily-checkin', post),
  claimDesktopFirstReward: () => sessionRequest('/api/desktop/claim-first-reward', post),
  getDesktopRewardTasks: () => sessionRequest('/api/rewards/tasks'),
  getDesktopInvitationStatus: () => sessionRequest('/api/invitations/me'),
  redeemDesktopInvitationCode: (inviteCode) =>
    sessionRequest('/api/invitations/redeem', withJson('POST', { inviteCode })),
  recordDesktopInvitationMessage: () => sessionRequest('/api/invitations/complete', post),
  recordDesktopInvitationPrompt: (input) =>
    sessionRequest('/api/invitations/prompt', withJson('POST', input)),
} satisfies Partial<AccountOperations>;

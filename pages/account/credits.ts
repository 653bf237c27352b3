import type { AccountOperations } from '../../shared/records/accountOperations';
import { post, sessionRecord, sessionRequest, withJson } from './sessionRequest';

const queryOf = (fields: Readonly<Record<string, string | number>>) =>
  new URLSearchParams(Object.entries(fields).map(([name, value]) => [name, String(value)]));

export const creditOperations = {
  getDesktopCreditBalance: () => sessionRecord(['available'], '/api/credits/balance'),
  listDesktopCreditLedger: (page = 1, pageSize = 20, filter = 'all', scope = 'all') =>
    sessionRecord(['items'], `/api/credits/ledger?${queryOf({ page, pageSize, filter, scope })}`),
  listDesktopCreditRuns: (page = 1, pageSize = 20) =>
    sessionRecord(['items'], `/api/credits/runs?${queryOf({ page, pageSize })}`),
  getDesktopDailyCheckinStatus: () => sessionRecord(['points'], '/api/daily-checkin'),
  claimDesktopDailyCheckin: () =>
    sessionRecord(['points', 'available'], '/api/daily-checkin', post),
  claimDesktopFirstReward: () => sessionRequest('/api/desktop/claim-first-reward', post),
  getDesktopRewardTasks: () => sessionRecord(['tasks', 'desktop'], '/api/rewards/tasks'),
  getDesktopInvitationStatus: () =>
    sessionRecord(
      ['campaign', 'progress', 'milestones', 'records', 'prompts', 'copy'],
      '/api/invitations/me',
    ),
  redeemDesktopInvitationCode: (inviteCode) =>
    sessionRecord(['granted'], '/api/invitations/redeem', withJson('POST', { inviteCode })),
  recordDesktopInvitationMessage: () => sessionRequest('/api/invitations/complete', post),
  recordDesktopInvitationPrompt: (input) =>
    sessionRequest('/api/invitations/prompt', withJson('POST', input)),
} satisfies Partial<AccountOperations>;

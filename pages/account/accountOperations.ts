import { listOf } from '../../shared/jsonValues';
import type { FeatureRelease } from '../../shared/records/account';
import type { AccountOperations } from '../../shared/records/accountOperations';
import { aiOperations } from './aiAccess';
import { creditOperations } from './credits';
import { profileOperations } from './profile';
import { fetchDesktopProjectPackage } from './projectPackage';
import { accountRequest, currentSession, getDesktopAuthState } from './session';
import { sessionRecord, sessionRequest, withJson } from './sessionRequest';
import { signOutDesktopAuth, startDesktopAuthLogin } from './signIn';

const MAX_COMPANION_TEXT = 500;

/** What the host may ask for by path: no more than it has a use for. */
const OPEN_TO_HOST =
  /^\/api\/(?:(?:account|ai|credits|desktop|invitations|analytics)\/|(?:daily-checkin|feature-updates)(?:\?|$)|diagnostic-reports$)/;

/** Everything that the account client does for others, by name. */
export const accountOperations: AccountOperations = {
  ...profileOperations,
  ...creditOperations,
  ...aiOperations,
  getDesktopAuthState,
  startDesktopAuthLogin,
  signOutDesktopAuth,
  fetchDesktopProjectPackage,
  submitAnalytics: (batch) =>
    accountRequest('/api/analytics/events', {
      method: 'POST',
      body: batch,
      token: currentSession().token,
    }),
  getCompanionBootstrap: () =>
    sessionRecord(
      ['dailyMessageCount', 'dailyMessageCap'],
      '/api/companion/bootstrap',
      withJson('POST', {}),
    ),
  sendCompanionMessage: (text) =>
    sessionRecord(
      ['bubbles'],
      '/api/companion/chat',
      withJson('POST', { text: String(text).slice(0, MAX_COMPANION_TEXT) }),
    ),
  async request(path, options) {
    if (!OPEN_TO_HOST.test(path)) throw new Error('不支持的业务接口');
    return sessionRequest(path, options);
  },
  async getDesktopFeatureUpdates() {
    const { releases } = await sessionRequest<{ readonly releases?: unknown }>(
      '/api/feature-updates',
    );
    return listOf(releases) as readonly FeatureRelease[];
  },
  runDesktopDetect: (text) =>
    sessionRecord(['charCount', 'segments'], '/api/detect', {
      ...withJson('POST', { text, segment: true }),
      isPaid: true,
    }),
  listDesktopCloudProjects: () => sessionRequest('/api/desktop/cloud-projects'),
  confirmDesktopProjectSync: async (projectIds) =>
    void (await sessionRequest('/api/desktop/confirm-sync', withJson('POST', { projectIds }))),
  submitDesktopDiagnosticReport: (report) =>
    sessionRequest('/api/diagnostic-reports', { method: 'POST', body: report }),
};

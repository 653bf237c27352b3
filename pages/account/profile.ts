import type { AccountUser } from '../../shared/records/account';
import type { AccountOperations } from '../../shared/records/accountOperations';
import type { ServiceRequest } from './serviceRequest';
import { applyAccountUser } from './session';
import { sessionRecord, sessionRequest, withJson } from './sessionRequest';

async function changeUser(path: string, request: ServiceRequest): Promise<AccountUser> {
  const { user } = await sessionRecord<{ readonly user: AccountUser }>(['user'], path, request);
  return applyAccountUser(user);
}

export const profileOperations = {
  updateDesktopProfile: (patch) => changeUser('/api/account/profile', withJson('PATCH', patch)),
  uploadDesktopAvatar(bytes, mimeType) {
    const body = new FormData();
    body.set('avatar', new File([bytes], 'avatar', { type: mimeType }));
    return changeUser('/api/account/avatar', { method: 'POST', body, contentType: 'multipart' });
  },
  removeDesktopAvatar: () => changeUser('/api/account/avatar', { method: 'DELETE' }),
  getDesktopUserPreference: (key) =>
    sessionRequest(`/api/account/preferences?key=${encodeURIComponent(key)}`),
  saveDesktopUserPreference: (key, value) =>
    sessionRequest('/api/account/preferences', withJson('PUT', { key, value })),
} satisfies Partial<AccountOperations>;

import type { ServiceRequest } from './serviceRequest';
import { accountRequest, currentSession, requireSessionToken, sameSignIn } from './session';

/** Asks the account service something in the name of the author who is signed in. */
export async function sessionRequest<Answer>(
  path: string,
  request: Omit<ServiceRequest, 'token'> = {},
): Promise<Answer> {
  const token = await requireSessionToken();
  return accountRequest<Answer>(path, { ...request, token });
}

/** Gives an answer only to the author who asked for it. */
export async function requestForAuthor<Answer>(
  path: string,
  request: Omit<ServiceRequest, 'token'>,
  changed: string,
): Promise<Answer> {
  const token = await requireSessionToken();
  const isCurrent = sameSignIn();
  const answer = await accountRequest<Answer>(path, { ...request, token });
  if (!isCurrent() || currentSession().token !== token) throw new Error(changed);
  return answer;
}

export const withJson = (method: string, body: unknown): ServiceRequest => ({
  method,
  body: JSON.stringify(body),
});

export const post: ServiceRequest = { method: 'POST' };

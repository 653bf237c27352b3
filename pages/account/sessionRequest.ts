import type { ServiceRequest } from './serviceRequest';
import { accountRequest, requireSessionToken } from './session';

/** Asks the account service something in the name of the author who is signed in. */
export async function sessionRequest<Answer>(
  path: string,
  request: Omit<ServiceRequest, 'token'> = {},
): Promise<Answer> {
  const token = await requireSessionToken();
  return accountRequest<Answer>(path, { ...request, token });
}

export const withJson = (method: string, body: unknown): ServiceRequest => ({
  method,
  body: JSON.stringify(body),
});

export const post: ServiceRequest = { method: 'POST' };

import { isRecord } from '../../shared/jsonValues';
import { AccountServiceError, type ServiceRequest } from './serviceRequest';
import { accountRequest, currentSession, requireSessionToken, sameSignIn } from './session';

/** Asks the account service something in the name of the author who is signed in. */
export async function sessionRequest<Answer>(
  path: string,
  request: Omit<ServiceRequest, 'token'> = {},
): Promise<Answer> {
  const token = await requireSessionToken();
  return accountRequest<Answer>(path, { ...request, token });
}

/**
 * The same for a record that has to have these fields. Anything on the way may answer in the service's
 * place, and the pages draw what they get.
 */
export async function sessionRecord<Answer>(
  fields: readonly (keyof Answer & string)[],
  path: string,
  request?: Omit<ServiceRequest, 'token'>,
): Promise<Answer> {
  const answer = await sessionRequest<unknown>(path, request);
  if (isRecord(answer) && fields.every((field) => answer[field] !== undefined)) {
    return answer as Answer;
  }
  throw new AccountServiceError('账号服务的回答不完整，请稍后重试', 502);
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

import { parseJson } from '../../shared/jsonValues';
import type { ServiceRequest } from '../account/serviceRequest';
import { AccountServiceError, explanationOf, serviceAddress } from '../account/serviceRequest';
import {
  accountRequest,
  currentSession,
  requireSessionToken,
  sameSignIn,
} from '../account/session';

const PACKAGE_TIMEOUT_MS = 30_000;

/** Gives an answer only to the author who asked for it. */
async function requestForAuthor<Answer>(
  path: string,
  request: ServiceRequest,
  changed: string,
): Promise<Answer> {
  const token = await requireSessionToken();
  const isCurrent = sameSignIn();
  const answer = await accountRequest<Answer>(path, { ...request, token });
  if (!isCurrent() || currentSession().token !== token) throw new Error(changed);
  return answer;
}

export async function cloudRequest<Answer>(
  path: string,
  method = 'GET',
  body?: unknown,
): Promise<Answer> {
  if (!path.startsWith('/api/writing/')) throw new Error('云项目接口无效');
  const request = { method, ...(body !== undefined && { body: JSON.stringify(body) }) };
  return requestForAuthor(path, request, '账号已切换，请重新打开云项目');
}

export async function cloudFileRequest(path: string): Promise<Blob> {
  if (!path.startsWith('/api/writing/artifacts?')) throw new Error('云文件接口无效');
  return requestForAuthor(path, { responseType: 'blob' }, '账号已切换');
}

function readError(text: string): string | undefined {
  const answer = parseJson(text);
  return answer === undefined ? text || undefined : explanationOf(answer);
}

/** The bytes of a cloud project, to be imported once. */
export async function fetchDesktopProjectPackage(projectId: string): Promise<Uint8Array> {
  const token = await requireSessionToken();
  try {
    const response = await fetch(`${serviceAddress()}/api/desktop/project-package`, {
      method: 'POST',
      headers: { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' },
      body: JSON.stringify({ projectId }),
      credentials: 'omit',
      redirect: 'error',
      signal: AbortSignal.timeout(PACKAGE_TIMEOUT_MS),
    });
    if (response.ok) return new Uint8Array(await response.arrayBuffer());
    throw new AccountServiceError(
      readError(await response.text()) ?? `项目包下载失败（${response.status}）`,
      response.status,
    );
  } catch (error) {
    if (!(error instanceof DOMException && error.name === 'TimeoutError')) throw error;
    throw new AccountServiceError('项目包下载超时（30秒），请检查网络或稍后重试', 408);
  }
}

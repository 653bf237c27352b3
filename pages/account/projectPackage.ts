import { parseJson } from '../../shared/jsonValues';
import { AccountServiceError, explanationOf, serviceAddress } from './serviceRequest';
import { requireSessionToken } from './session';

const PACKAGE_TIMEOUT_MS = 30_000;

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

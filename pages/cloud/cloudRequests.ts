import { messageOf } from '../../shared/messageOf';
import type { DesktopAuthState } from '../../shared/records/account';
import { useCloudErrorStore } from './cloudErrorStore';

/** Asks in the name of the signed-in author; fails with `changed` when that is someone else by then. */
export type RequestForAuthor = <Answer>(
  path: string,
  request: { readonly method?: string; readonly body?: string; readonly responseType?: 'blob' },
  changed: string,
) => Promise<Answer>;

let requestForAuthor: RequestForAuthor = async () => {
  throw new Error('请先登录账号');
};
let readAuthState = async (): Promise<DesktopAuthState> => ({ status: 'signed-out' });

/** Only the account client holds the session: it hands over its way of asking. */
export function provideRequestForAuthor(
  request: RequestForAuthor,
  getDesktopAuthState: () => Promise<DesktopAuthState>,
): void {
  requestForAuthor = request;
  readAuthState = getDesktopAuthState;
}

/** Whose works are open: all of them belong to the author who is signed in. */
export async function requireCloudOwner(): Promise<string> {
  const state = await readAuthState();
  if (state.status !== 'signed-in') throw new Error('请先登录后打开云项目');
  return state.user.id;
}

export const statusOf = (error: unknown): number | undefined =>
  (error as { readonly status?: number }).status;

/** The service has said no, and not merely nothing. */
export const isRefusal = (error: unknown): boolean => {
  const status = statusOf(error) ?? 0;
  return status >= 400 && status < 500 && status !== 408;
};

export async function cloudRequest<Answer>(
  path: string,
  method = 'GET',
  body?: unknown,
): Promise<Answer> {
  if (!path.startsWith('/api/writing/')) throw new Error('云项目接口无效');
  const request = { method, ...(body !== undefined && { body: JSON.stringify(body) }) };
  try {
    const answer = await requestForAuthor<Answer>(path, request, '账号已切换，请重新打开云项目');
    useCloudErrorStore.setState({ error: null });
    return answer;
  } catch (error) {
    useCloudErrorStore.setState({ error: messageOf(error), isRefusal: isRefusal(error) });
    throw error;
  }
}

export async function cloudFileRequest(path: string): Promise<Blob> {
  if (!path.startsWith('/api/writing/artifacts?')) throw new Error('云文件接口无效');
  return requestForAuthor(path, { responseType: 'blob' }, '账号已切换');
}

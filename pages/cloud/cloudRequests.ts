interface CloudRequest {
  readonly method?: string;
  readonly body?: string;
  readonly responseType?: 'blob';
}

/** Asks in the name of the signed-in author; fails with `changed` when that is someone else by then. */
export type RequestForAuthor = <Answer>(
  path: string,
  request: CloudRequest,
  changed: string,
) => Promise<Answer>;

let requestForAuthor: RequestForAuthor = async () => {
  throw new Error('请先登录账号');
};

/** Only the account client holds the session: it hands over its way of asking. */
export function provideRequestForAuthor(request: RequestForAuthor): void {
  requestForAuthor = request;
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

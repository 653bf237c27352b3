import { text } from 'node:stream/consumers';
import type { ServiceReply } from '../../shared/records/account';
import { ACCOUNT_BASE_URL } from '../addresses';
import { postUpstream } from '../relay/upstream';

const TIMEOUT_MS = 300_000;

/** One request to the account service, which goes out once, however its connection ends. */
export async function postOnce(path: string, token: string, body: string): Promise<ServiceReply> {
  if (!path.startsWith('/api/')) throw new Error('不支持的业务接口');
  const reply = await postUpstream(ACCOUNT_BASE_URL + path, {
    headers: { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' },
    body,
    signal: AbortSignal.timeout(TIMEOUT_MS),
  });
  return { status: reply.statusCode ?? 0, text: await text(reply) };
}

import { randomUUID } from 'node:crypto';
import { isRecord, textOf } from '../../../shared/jsonValues';
import { afterAwake } from '../../afterAwake';

/** The relay's address and the run's token for it. */
export interface ServiceAccess {
  readonly baseUrl: string;
  readonly token: string;
}

export type AskService = (route: string, body: unknown) => Promise<unknown>;

const TIMEOUT_MS = 300_000;

/** The tools' way to the maker's AI service; it ends with the turn. */
export const createServiceClient =
  ({ baseUrl, token }: ServiceAccess, signal: AbortSignal): AskService =>
  async (route, body) => {
    const late = new AbortController();
    const forgetLimit = afterAwake(TIMEOUT_MS, () => late.abort(new Error('业务工具没有及时回答')));
    try {
      const response = await fetch(baseUrl + route, {
        method: 'POST',
        headers: {
          Authorization: `Bearer ${token}`,
          'Content-Type': 'application/json',
          // The relay refuses an operation that comes again: it may cost the author credit.
          'X-Inkloom-Operation-Id': randomUUID(),
        },
        body: JSON.stringify(body),
        redirect: 'error',
        signal: AbortSignal.any([signal, late.signal]),
      });
      const reply: unknown = await response.json();
      if (response.ok) return reply;
      const error = isRecord(reply) ? reply.error : undefined;
      const message = textOf(isRecord(error) ? error.message : error);
      throw new Error(message ?? `业务工具请求失败（${response.status}）`);
    } finally {
      forgetLimit();
    }
  };

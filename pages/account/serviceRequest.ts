import { isRecord, rawTextOf } from '../../shared/jsonValues';
import { siteAddress } from '../bridge/siteAddress';

const TIMEOUT_MS = 30_000;

/** A failed call of the account service, with words for the author. */
export class AccountServiceError extends Error {
  constructor(
    message: string,
    /** Of the answer; 408 for no answer in time, 0 when the service cannot be reached. */
    readonly status: number,
    /** Whether the words are the service's own. */
    readonly isExplained = false,
  ) {
    super(message);
  }
}

export interface ServiceRequest {
  readonly method?: string;
  readonly body?: BodyInit;
  readonly token?: string;
  /** Multipart bodies name their own type. */
  readonly contentType?: 'multipart';
  readonly responseType?: 'blob';
  /** Work that takes long and costs credit: whoever gives up, or asks twice, has to pay again. */
  readonly isPaid?: boolean;
}

export const serviceAddress = (): string => window.inkloomAccountHost?.siteBaseUrl || siteAddress();

export function explanationOf(answer: unknown): string | undefined {
  const error = isRecord(answer) ? answer.error : undefined;
  return rawTextOf(isRecord(error) ? error.message : error) || undefined;
}

/** The key opens only the service that runs on this machine, and no other gets to see it. */
function localKey(path: string): HeadersInit {
  const key = window.inkloomAccountHost?.localServiceKey;
  const isLocal = new URL(serviceAddress()).hostname === '127.0.0.1';
  return key && isLocal && path === '/api/desktop-auth/start' ? { 'X-Inkloom-Key': key } : {};
}

function headersOf(path: string, { body, token, contentType }: ServiceRequest): HeadersInit {
  return {
    ...localKey(path),
    ...(path === '/api/ai/runs' && { 'X-Inkloom-Client': 'desktop-codex' }),
    ...(body && contentType !== 'multipart' && { 'Content-Type': 'application/json' }),
    ...(token && { Authorization: `Bearer ${token}` }),
  };
}

async function send(path: string, request: ServiceRequest): Promise<Response> {
  const { body, token = '' } = request;
  const host = window.inkloomAccountHost;
  if (request.isPaid && host) {
    const reply = await host.postOnce(path, token, String(body)).catch((error) => {
      throw new TypeError('No answer.', { cause: error });
    });
    return new Response(reply.text, reply);
  }
  return fetch(serviceAddress() + path, {
    method: request.method ?? 'GET',
    body,
    headers: headersOf(path, request),
    credentials: 'omit',
    redirect: 'error',
    signal: AbortSignal.timeout(TIMEOUT_MS),
  });
}

/** Sends one request and answers what the service answers; an unreadable answer counts as empty. */
export async function requestService(path: string, request: ServiceRequest = {}): Promise<unknown> {
  try {
    const response = await send(path, request);
    if (response.ok && request.responseType === 'blob') return await response.blob();
    const answer: unknown = await response.json().catch((error) => {
      if (error instanceof SyntaxError) return {};
      throw error;
    });
    if (response.ok) return answer;
    const explanation = explanationOf(answer);
    throw new AccountServiceError(
      explanation ?? `账号服务请求失败（${response.status}）`,
      response.status,
      explanation !== undefined,
    );
  } catch (error) {
    if (error instanceof DOMException && error.name === 'TimeoutError') {
      const seconds = TIMEOUT_MS / 1000;
      throw new AccountServiceError(`账号服务请求超时（${seconds}秒），请检查网络或稍后重试`, 408);
    }
    if (error instanceof TypeError) {
      throw new AccountServiceError(
        `无法连接账号服务（${new URL(serviceAddress()).host}），请检查网络或确认服务端已支持当前客户端。`,
        0,
      );
    }
    throw error;
  }
}

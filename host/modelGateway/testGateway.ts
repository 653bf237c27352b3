import { isRecord, textOf } from '../../shared/jsonValues';
import type { ModelGatewayInput, ModelGatewayTestResult } from '../../shared/records/modelGateway';
import { isDev } from '../paths';
import { normalizeApiKey, normalizeBaseUrl, normalizeModel } from './gatewayRules';
import { readStoredGateway } from './modelGatewayService';

const CUSTOM_GATEWAY_TEST_TIMEOUT_MS = 20_000;
const MAX_DETAIL = 300;
const TIMED_OUT = '连接超时，请检查网关地址和网络。';

function detailOf(reply: unknown): string | undefined {
  if (!isRecord(reply)) return undefined;
  return (isRecord(reply.error) && textOf(reply.error.message)) || textOf(reply.message);
}

async function askForOneWord(baseUrl: string, model: string, apiKey: string): Promise<void> {
  const signal = AbortSignal.timeout(CUSTOM_GATEWAY_TEST_TIMEOUT_MS);
  const ask = (limit: object) =>
    fetch(`${baseUrl}/chat/completions`, {
      method: 'POST',
      headers: {
        Authorization: `Bearer ${apiKey}`,
        'Content-Type': 'application/json',
        Accept: 'application/json',
      },
      body: JSON.stringify({
        model,
        messages: [{ role: 'user', content: 'Reply with OK.' }],
        ...limit,
        stream: false,
      }),
      redirect: 'error',
      signal,
    });
  const limited = await ask({ max_tokens: 1 });
  // Newer models refuse the limit by this name, and work all the same.
  const response = limited.status === 400 ? await ask({}) : limited;
  const reply = await (response.headers.get('content-type')?.includes('application/json')
    ? response.json().catch(() => undefined)
    : response.text());
  if (!response.ok) {
    const detail = detailOf(reply)?.slice(0, MAX_DETAIL);
    throw new Error(`网关返回 HTTP ${response.status}${detail ? `：${detail}` : ''}`);
  }
  if (!isRecord(reply) || !Array.isArray(reply.choices)) {
    throw new Error('网关响应不是 OpenAI Chat Completions 兼容格式。');
  }
}

/** `fetch` only says that it failed; what was in the way stands in the cause. */
function obstacleOf({ code = '', message }: NodeJS.ErrnoException): string {
  if (message.includes('redirect'))
    return '网关转到了别的地址。网络可能要先登录；否则请直接填写那个地址。';
  if (['ENOTFOUND', 'EAI_AGAIN'].includes(code)) return '找不到网关的地址，请检查拼写和网络。';
  if (code === 'ECONNREFUSED') return '网关没有响应，请检查地址和端口。';
  if (code.endsWith('TIMEOUT')) return TIMED_OUT;
  if (/CERT|SIGNATURE|SSL|TLS/.test(code)) return '网关的安全证书无效，没有建立连接。';
  return '与网关的连接中断，请检查地址和网络。';
}

function reasonOf(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  if (error.name === 'TimeoutError') return TIMED_OUT;
  return error.cause instanceof Error ? obstacleOf(error.cause) : error.message;
}

/** Tries the settings as they stand in the form, with the stored key when the form has none. */
export async function testCustomModelGateway(
  input: ModelGatewayInput,
): Promise<ModelGatewayTestResult> {
  const stored = await readStoredGateway();
  const apiKey = normalizeApiKey(input.apiKey.trim() || stored.apiKey || '', true);
  const baseUrl = normalizeBaseUrl(input.baseUrl, isDev);
  const model = normalizeModel(input.model);

  const begin = performance.now();
  const result = (ok: boolean, message: string) => ({
    ok,
    latencyMs: Math.round(performance.now() - begin),
    message: message.replaceAll(apiKey, '[REDACTED]'),
  });
  return askForOneWord(baseUrl, model, apiKey).then(
    () => result(true, '连接成功，网关返回了兼容响应。'),
    (error) => result(false, reasonOf(error)),
  );
}

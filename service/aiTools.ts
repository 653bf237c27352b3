import { Hono } from 'hono';
import { textOf } from '../shared/jsonValues';
import { type Leases, type OnRun, requireLease } from './aiRuns';
import { rateText } from './aiTraces';
import { refuse } from './refusal';
import { readRecord } from './requestRecord';
import { toMarkdown } from './webPage';

const PAGE_TIMEOUT_MS = 20_000;
const MAX_PAGE_LENGTH = 100_000;
const MAX_PAGE_BYTES = 4 * 1024 * 1024;
/** So early a page has to name its encoding. */
const PAGE_HEAD_BYTES = 4096;

/** Older Chinese pages are in GBK, which either the answer's head names or their own. */
function decoderFor(type: string | null, page: Buffer): TextDecoder {
  const heads = `${type}\n${page.toString('latin1', 0, PAGE_HEAD_BYTES)}`;
  const [, name] = /charset\s*=\s*["']?([\w-]+)/i.exec(heads) ?? [];
  try {
    return new TextDecoder(name);
  } catch {
    return new TextDecoder();
  }
}

/** The beginning of an answer, as far as anybody would read it. */
async function readBeginning({ body, headers }: Response): Promise<string> {
  const pieces: Uint8Array[] = [];
  let size = 0;
  for await (const bytes of body ?? []) {
    pieces.push(bytes);
    size += bytes.length;
    if (size > MAX_PAGE_BYTES) break;
  }
  const page = Buffer.concat(pieces);
  return decoderFor(headers.get('content-type'), page).decode(page);
}

/** What a page says, for a model that wants to know. */
export async function readPage(address: string) {
  if (!/^https?:\/\//i.test(address)) throw refuse(422, '只能读取 http 或 https 网页。');
  const response = await fetch(address, {
    headers: { Accept: 'text/html, text/plain;q=0.9' },
    signal: AbortSignal.timeout(PAGE_TIMEOUT_MS),
  }).catch(() => {
    throw refuse(502, '网页打不开，请检查地址和网络。');
  });
  if (!response.ok) throw refuse(502, `网页返回错误（${response.status}）。`);
  const { title, markdown } = toMarkdown(await readBeginning(response));
  return { title, markdown: markdown.slice(0, MAX_PAGE_LENGTH), url: response.url };
}

/** What the agent's own tools ask of the service. */
export const aiToolRoutes = (leases: Leases) =>
  new Hono<OnRun>()
    .use(requireLease(leases))
    .post('/search', () => {
      throw refuse(501, '本机服务没有连接搜索引擎，不能联网搜索。');
    })
    .post('/fetch', async (c) => {
      const address = textOf((await readRecord(c)).url) ?? '';
      return c.json(await readPage(address));
    })
    .on('POST', ['/detect', '/jev'], async (c) => {
      const text = textOf((await readRecord(c)).text);
      if (!text) throw refuse(422, '请先给出要检测的文本。');
      return c.json(rateText(text));
    });

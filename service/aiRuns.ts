import { randomBytes } from 'node:crypto';
import { Hono } from 'hono';
import { createMiddleware } from 'hono/factory';
import { type JsonRecord, textOf } from '../shared/jsonValues';
import { RUN_TOKEN_PREFIX } from '../shared/records/aiAccess';
import { isRunMessageSource } from '../shared/runMessage';
import { askLanguageModel, type LanguageModel } from './languageModel';
import { chargeRun, pointsOf } from './ledger';
import { accessFor, modelCatalog } from './models';
import { refuse } from './refusal';
import { readRecord } from './requestRecord';
import { bearerToken, requireSession, type SignedIn } from './sessions';
import type { Account, ServiceRun, Store } from './store';

const RUN_ID = /^[\w-]{1,128}$/;

interface Lease {
  readonly account: Account;
  readonly run: ServiceRun;
}

/** The leases of the runs at work, by token. They end with the service: the host starts it anew. */
export type Leases = Map<string, Lease>;

export interface OnRun {
  Variables: Lease;
}

export const requireLease = (leases: Leases) =>
  createMiddleware<OnRun>(async (c, next) => {
    const lease = leases.get(bearerToken(c));
    const runId = c.req.header('X-Inkloom-Run-Id') ?? lease?.run.runId;
    if (!lease || lease.run.runId !== runId) {
      return c.json({ error: '任务授权已失效，请重新发送任务。' }, 401);
    }
    c.set('account', lease.account);
    c.set('run', lease.run);
    return next();
  });

export function openRun(account: Account, runId: string, request: JsonRecord): ServiceRun {
  const { messageSource } = request;
  const parentRunId = textOf(request.parentRunId);
  const run: ServiceRun = {
    runId,
    startedAt: new Date().toISOString(),
    userMessage: textOf(request.userMessage) ?? null,
    userMessageTruncated: request.userMessageTruncated === true,
    messageSource: isRunMessageSource(messageSource) ? messageSource : 'manual',
    ...(parentRunId && { parentRunId }),
    tokens: 0,
    images: 0,
    chargedPoints: 0,
  };
  account.runs.push(run);
  return run;
}

const SUGGESTION_TASK =
  '下面是作者和写作助手的一轮对话。写出作者接下来最可能提出的两个请求：每行一个，不超过二十个字，不加编号和引号。';

async function suggest(model: LanguageModel, request: JsonRecord, signal: AbortSignal) {
  const messages = [
    { role: 'system', content: SUGGESTION_TASK },
    { role: 'user', content: `作者：${request.prompt}\n\n写作助手：${request.answer}` },
  ];
  const answer: { choices?: { message?: { content?: unknown } }[] } = await askLanguageModel(
    model,
    { messages, stream: false },
    signal,
  );
  const text = textOf(answer.choices?.[0]?.message?.content) ?? '';
  return text.split('\n').filter((line) => line.trim());
}

/** Below a reply stands what it has cost, whoever has worked on it. */
const pointsWithHelpers = ({ runs }: Account, runId: string): number =>
  runs
    .filter((run) => run.runId === runId || run.parentRunId === runId)
    .reduce((points, run) => points + pointsOf(run), 0);

export const aiRunRoutes = (store: Store, leases: Leases, model: LanguageModel | undefined) =>
  new Hono<SignedIn>()
    .post('/runs/complete', requireLease(leases), async (c) => {
      const { account, run } = c.var as OnRun['Variables'];
      for (const [token, lease] of leases) {
        if (lease.run === run) leases.delete(token);
      }
      chargeRun(account, run);
      store.save();
      return c.body(null, 204);
    })
    .use(requireSession(store))
    // Called for every turn of the agent, so one run comes several times.
    .post('/runs', async (c) => {
      const request = await readRecord(c);
      const runId = String(request.runId);
      if (!RUN_ID.test(runId)) throw refuse(422, '任务编号无效。');
      const { account } = c.var;
      const run =
        account.runs.find((known) => known.runId === runId) ?? openRun(account, runId, request);
      const token = RUN_TOKEN_PREFIX + randomBytes(32).toString('hex');
      leases.set(token, { account, run });
      store.save();
      return c.json(accessFor(model, runId, token));
    })
    .get('/runs/usage', (c) => {
      const runIds = (c.req.query('runIds') ?? '').split(',');
      const usage = c.var.account.runs
        .filter(({ runId }) => runIds.includes(runId))
        .map(({ runId }) => ({ runId, chargedPoints: pointsWithHelpers(c.var.account, runId) }));
      return c.json({ usage });
    })
    .get('/models', (c) => c.json(modelCatalog(model)))
    .post('/runs/suggestions', async (c) => {
      const request = await readRecord(c);
      const suggestions = model ? await suggest(model, request, c.req.raw.signal) : [];
      return c.json({ suggestions });
    });

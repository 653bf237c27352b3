import { setTimeout as pause } from 'node:timers/promises';
import type { HttpBindings } from '@hono/node-server';
import { Hono } from 'hono';
import { createMiddleware } from 'hono/factory';
import type { LatestVersions } from './catalogues';
import type { ModelScript } from './chatCompletions';
import type { News } from './feeds/news';
import { practiceReleases } from './feeds/practiceNews';
import { refuse } from './refusal';
import { fillWithSamples } from './sampleAccount';
import type { SignInDesk } from './signIn';
import type { Store } from './store';

/** What shall go wrong with the next requests to a path. */
export interface Fault {
  /** Every path that begins so. */
  readonly path: string;
  /** Answers this instead of doing the work. */
  readonly status?: number;
  /** The words of that answer. */
  readonly error?: string;
  readonly delayMs?: number;
  /** Does the work, and cuts the connection after so many bytes of the answer. */
  readonly dropAfter?: number;
  /** How often it happens; once when absent. */
  times?: number;
}

/** The beginning of an answer; then the connection is cut. */
function cutAfter(limit: number, { body }: Response, { outgoing }: HttpBindings) {
  let left = limit;
  const cut = () => setImmediate(() => outgoing.destroy());
  if (left === 0) cut();
  return body?.pipeThrough(
    new TransformStream<Uint8Array, Uint8Array>({
      transform: (bytes, out) => {
        if (left > 0) out.enqueue(bytes.subarray(0, left));
        left -= bytes.length;
        if (left <= 0) cut();
      },
      // Never comes to its end by itself.
      flush: () => new Promise(() => {}),
    }),
  );
}

export const injectFaults = (faults: Fault[]) =>
  createMiddleware<{ Bindings: HttpBindings }>(async (c, next) => {
    const fault = faults.find(({ path }) => c.req.path.startsWith(path));
    if (!fault || c.req.method === 'OPTIONS') return next();
    fault.times = (fault.times ?? 1) - 1;
    if (fault.times <= 0) faults.splice(faults.indexOf(fault), 1);
    if (fault.delayMs) await pause(fault.delayMs);
    if (fault.status) {
      const { status, error = `测试用的故障（${status}）` } = fault;
      return c.json({ error }, status as 500);
    }
    await next();
    if (fault.dropAfter !== undefined) {
      c.res = new Response(cutAfter(fault.dropAfter, c.res, c.env), c.res);
    }
  });

/** Lets tests approve a sign-in, break routes, publish a version, and say what the test model does. */
export const controlRoutes = (
  store: Store,
  news: News,
  desk: SignInDesk,
  faults: Fault[],
  scripts: ModelScript[],
  latest: LatestVersions,
) =>
  new Hono()
    // Tests send none; a page that somebody has open in a browser always does.
    .use(async (c, next) => {
      if (c.req.header('Origin')) throw refuse(403, '这里只供测试使用。');
      await next();
    })
    .post('/approve', async (c) => {
      const { state = desk.latest(), account } = await c.req.json().catch(() => ({}));
      if (!state) throw refuse(409, '没有正在进行的登录。');
      return c.json({ url: desk.approve(state, account) });
    })
    .post('/fault', async (c) => {
      faults.push(await c.req.json());
      return c.body(null, 204);
    })
    // Everything that can happen to an account has happened to this one.
    .post('/sample', (c) => {
      fillWithSamples(store);
      return c.body(null, 204);
    })
    .post('/news', async (c) => {
      const { announcements = [] } = await c.req.json();
      Object.assign(news, { announcements, releases: practiceReleases });
      return c.body(null, 204);
    })
    .post('/latest', async (c) => {
      const { id, version } = await c.req.json();
      latest.set(id, version);
      return c.body(null, 204);
    })
    // A script without `when` takes the place of every earlier one.
    .post('/script', async (c) => {
      const script: ModelScript = await c.req.json();
      const kept = script.when ? scripts.filter(({ when }) => when !== script.when) : [];
      scripts.splice(0, scripts.length, script, ...kept);
      return c.body(null, 204);
    });

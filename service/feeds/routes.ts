import { Hono } from 'hono';
import { practicePitches } from './dramaPitch';
import { experts } from './experts';
import type { News } from './news';
import { promptShortcuts } from './promptShortcuts';
import { zeroStateExamples } from './zeroState';

const EXAMPLES_AT_ONCE = 3;

/** Another few at every call: the author asks again to see others. */
const someOf = <T>(list: readonly T[]) =>
  list
    .map((item) => ({ item, place: Math.random() }))
    .sort((a, b) => a.place - b.place)
    .slice(0, EXAMPLES_AT_ONCE)
    .map(({ item }) => item);

/** Settings of the application that its maker can change without a release. */
const appConfig = (address: string) => ({
  values: {
    rank_library_enabled: true,
    run_stop_loss_tool_calls: 500,
    run_stop_loss_wall_clock_ms: 3_600_000,
    feedback_url: `${address}/feedback`,
    tutorial_url: `${address}/docs/`,
  },
});

/**
 * What anyone may read. The maker's own news and calls for scripts are not to be had here: there is no
 * news, and the calls are there to practise with.
 */
export const feedRoutes = (address: string, news: News) =>
  new Hono()
    .get('/app-config', (c) => c.json(appConfig(address)))
    .get('/announcements', (c) => c.json({ announcements: news.announcements }))
    .get('/experts', (c) => c.json({ experts }))
    .get('/prompt-shortcuts', (c) => c.json({ promptShortcuts }))
    .get('/drama-pitch', (c) => {
      const allUrl = new URL('/daily/pitch', c.req.url).href;
      return c.json({ items: practicePitches(allUrl), allUrl });
    })
    .get('/writing/zero-state/labels', (c) => c.json({ labels: { daily: '今天写什么' } }))
    .get('/writing/zero-state', (c) => {
      const { scene = '', task = '' } = c.req.query();
      return c.json({ examples: someOf(zeroStateExamples[scene]?.[task] ?? []) });
    });

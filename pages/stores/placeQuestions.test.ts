import { expect, test, vi } from 'vitest';

const files = vi.hoisted(() => new Map<string, string>());
vi.mock('../bridge/bridge', () => ({
  bridge: {
    readFile: async (_projectId: string, path: string) => ({ path, content: files.get(path) }),
    searchFiles: async (_projectId: string, words: string) =>
      [...files].flatMap(([path, text]) => (text.includes(words) ? [{ path }] : [])),
  },
}));
const { questionWhere } = await import('./placeQuestions');

const SHIP = '船靠岸了，没有人下来，只有一只湿透的布鞋。';
const BRIDGE = '桥是昨天夜里断的，断口平得像刀切过一样。';

test.each([
  ['another chapter has come there', BRIDGE, `# 第053章\n\n${SHIP}`, '正文/第053章.md'],
  ['another one without a title has', BRIDGE, SHIP, '正文/第053章.md', SHIP],
  ['it was written anew', BRIDGE, '火从盐仓的北角烧起来。', undefined],
  [
    'it was written anew beside a copy',
    `# 第052章\n\n${BRIDGE}`,
    `# 第052章\n\n${SHIP}`,
    undefined,
  ],
  ['it was written further', `${SHIP}\n\n${BRIDGE}`, SHIP, undefined],
])(
  'who keeps their words where %s is asked only about another one',
  async (_, here, next, to, content = `# 第052章\n\n${SHIP}`) => {
    files.set('正文/第052章.md', here).set('正文/第053章.md', next);
    const file = { path: '正文/第052章.md', content };
    const question = await questionWhere('雾渡', file, async () => {});
    if (to) expect(question?.description).toContain(`现在在「${to}」`);
    else expect(question).toBe(undefined);
  },
);

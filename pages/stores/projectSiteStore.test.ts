import { beforeEach, expect, test, vi } from 'vitest';
import { defaultSceneDefinition } from '../../shared/scenes';
import { bridge } from '../bridge/bridge';
import { pickDeconstructionRun } from './deconstructionRunsStore';
import { useProjectSiteStore } from './projectSiteStore';
import { isStale } from './staleness';

const site = () => useProjectSiteStore.getState();

beforeEach(() => {
  vi.restoreAllMocks();
  site().resetProjectSite();
  vi.spyOn(bridge, 'getProjectScene').mockResolvedValue(defaultSceneDefinition());
  vi.spyOn(bridge, 'getProjectFacts').mockResolvedValue(null);
  vi.spyOn(bridge, 'getProjectDomain').mockResolvedValue({ domain: null, stale: false });
});

test('a project that was left while it loaded leaves the next one alone', async () => {
  const drama = defaultSceneDefinition('short-drama');
  vi.mocked(bridge.getProjectScene).mockImplementation(async (id) =>
    id === 'slow'
      ? new Promise((done) => setTimeout(() => done(drama), 20))
      : defaultSceneDefinition(),
  );
  const slow = site().loadProjectSite('slow');
  await site().loadProjectSite('book');
  await slow;
  expect(site()).toMatchObject({
    projectId: 'book',
    phase: 'ready',
    sceneDefinition: { id: 'novel' },
  });
});

test('a failed project loads again when it is opened again, a loaded one does not', async () => {
  vi.mocked(bridge.getProjectFacts).mockRejectedValueOnce(new Error('磁盘读取失败'));
  await site().loadProjectSite('book');
  expect(site()).toMatchObject({ phase: 'error', errorMessage: '磁盘读取失败' });
  await site().loadProjectSite('book');
  await site().loadProjectSite('book');
  expect(site().phase).toBe('ready');
  expect(bridge.getProjectScene).toHaveBeenCalledTimes(2);
});

test('a refresh leaves what is shown in its place until the answers are there', async () => {
  vi.spyOn(bridge, 'recountProject').mockResolvedValue({} as never);
  await site().loadProjectSite('book');
  site().setActivePageId('manuscript');
  site().setManuscriptActivePath('正文/第三章.md');
  site().setDramaActiveEpisode('EP3');
  const refreshed = site().recountProjectSite();
  const during: unknown[] = [];
  const end = useProjectSiteStore.subscribe(({ loadedBlocks }) => during.push(loadedBlocks.scene));
  await refreshed;
  end();
  expect(new Set(during)).toEqual(new Set([true]));
  expect(site()).toMatchObject({
    activePageId: 'manuscript',
    manuscriptActivePath: '正文/第三章.md',
    dramaActiveEpisode: 'EP3',
  });
  await site().loadProjectSite('another');
  expect(site()).toMatchObject({ activePageId: 'overview', manuscriptActivePath: null });
});

test('focus mode keeps the place where it began', () => {
  site().enterFocusMode(120.7);
  site().enterFocusMode(900);
  expect([site().exitFocusMode(), site().exitFocusMode()]).toEqual([120, null]);
});

test('a page that the work does not have is not opened', () => {
  site().setActivePageId('plot');
  site().setActivePageId('episodes');
  expect(site().activePageId).toBe('plot');
});

test('the book page lands on the run that is meant, else on its book', () => {
  const run = (runId: string, bookName: string) => ({
    runId,
    bookName,
    bookTitle: bookName,
    phase: 'running' as const,
    totalBatches: 1,
    completedBatches: 0,
    progress: 0,
  });
  const runs = [run('1', '甲'), run('2', '乙')];
  expect(pickDeconstructionRun(runs, { runId: '9', bookName: '乙' })?.runId).toBe('2');
  expect(pickDeconstructionRun(runs)?.runId).toBe('1');
  expect(pickDeconstructionRun([])).toBeNull();
});

test.each([
  [null, 0, true],
  [0, 300_000, true],
  [0, 299_999, false],
  [0, Number.NaN, false],
])('what was read at %s is stale at %s: %s', (time, now, isOld) => {
  expect(isStale(time, now)).toBe(isOld);
});

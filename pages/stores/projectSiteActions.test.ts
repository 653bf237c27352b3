import { beforeEach, expect, test, vi } from 'vitest';

const host = vi.hoisted(() => ({ recounts: [] as string[], reads: 0, onRecount: () => {} }));
vi.mock('../bridge/bridge', () => ({
  bridge: new Proxy(
    {
      async recountProject(_id: string, scope = 'full') {
        host.recounts.push(scope);
        host.onRecount();
      },
      async getProjectFacts() {
        host.reads += 1;
      },
      getProjectScene: async () => ({ scene: 'novel', pages: [{ id: 'overview' }] }),
      getProjectDomain: async () => ({ domain: null }),
    },
    { get: (known, name) => Reflect.get(known, name) ?? (async () => undefined) },
  ),
}));

const { projectSiteActions } = await import('./projectSiteActions');
const { useProjectSiteStore } = await import('./projectSiteStore');
const { PROJECT_SITE_TAB_ID } = await import('./rightPanelTabs');
const { useWorkspaceStore } = await import('./workspaceStore');

const selectedProject = { id: 'w', scene: 'novel' };
const show = (activeRightPanelTabId: string) =>
  useWorkspaceStore.setState({ activePage: 'workspace', activeRightPanelTabId });

let site: ReturnType<typeof projectSiteActions>;
beforeEach(() => {
  host.recounts = [];
  useProjectSiteStore.getState().resetProjectSite();
  site = projectSiteActions({ get: () => ({ selectedProject }) } as never);
  show(PROJECT_SITE_TAB_ID);
});

test('a work is counted when it is first shown, and again only when it has changed', async () => {
  await Promise.all([site.openProjectSite('w'), site.openProjectSite('w')]);
  await site.openProjectSite('w');
  expect(host.recounts).toEqual(['full']);

  await site.refreshProjectSiteAfterRun('w', false);
  await site.refreshProjectSiteAfterRun('w', true);
  expect(host.recounts).toEqual(['full', 'incremental', 'full']);

  show('files');
  await site.refreshProjectSiteAfterRun('w', true);
  await site.refreshProjectSiteAfterRun('another', true);
  expect(host.recounts).toHaveLength(3);
  await site.openProjectSite('w');
  expect(host.recounts).toHaveLength(4);

  // Its author writes.
  for (const id of ['w', 'another']) useProjectSiteStore.getState().noteChange(id);
  await site.openProjectSite('w');
  await site.openProjectSite('w');
  expect(host.recounts).toHaveLength(5);
});

test('what changes while a work is counted is counted as well', async () => {
  host.onRecount = () => {
    if (host.recounts.length < 3) useProjectSiteStore.getState().noteChange('w');
  };
  await site.openProjectSite('w');
  expect(host.recounts).toHaveLength(3);
  host.onRecount = () => {};
});

test('a work in the cloud is read anew when it has changed', async () => {
  const id = 'cloud:w';
  host.reads = 0;
  await site.openProjectSite(id);
  useProjectSiteStore.getState().noteChange(id);
  await site.openProjectSite(id);
  await site.openProjectSite(id);
  expect(host.reads).toBe(2);
  expect(host.recounts).toEqual([]);
});

test('coming back to the window refreshes what is five minutes old', async () => {
  const now = vi.spyOn(Date, 'now').mockReturnValue(0);
  await site.openProjectSite('w');
  now.mockReturnValue(299_999);
  await site.refreshProjectSiteOnFocus();
  expect(host.recounts).toHaveLength(1);
  now.mockReturnValue(300_000);
  show('files');
  await site.refreshProjectSiteOnFocus();
  expect(host.recounts).toHaveLength(1);
  show(PROJECT_SITE_TAB_ID);
  await site.refreshProjectSiteOnFocus();
  expect(host.recounts).toHaveLength(2);
  now.mockRestore();
});

import { expect, test, vi } from 'vitest';
import type { ConversationRecord } from '../../shared/records/conversation';
import type { KeptDraft } from '../../shared/records/draft';

const host = vi.hoisted(() => ({
  /** Answers the lists that were asked for, in their order. */
  lists: [] as ((ids: readonly string[]) => void)[],
  skills: [] as readonly string[],
  listFiles: async (): Promise<readonly string[]> => [],
  answerCloud: undefined as undefined | ((works: readonly object[]) => void),
  takesFolder: true,
  isDeleted: false,
  drafts: [] as readonly KeptDraft[],
}));
const here = { id: 'here', location: 'local' };
const inCloud = { id: 'there', location: 'cloud' };
const record = (id: string) => ({ id, title: id, updatedAt: '2026-05-03' }) as ConversationRecord;

vi.mock('../bridge/bridge', () => ({
  bridge: new Proxy(
    {
      listConversations: () =>
        new Promise((resolve) => host.lists.push((ids) => resolve(ids.map(record)))),
      listSkills: async () => host.skills,
      listFiles: () => host.listFiles(),
      listProjects: async () => [here],
      takesFolderAlong: async () => host.takesFolder,
      readDrafts: async (_id: string, kind: string) =>
        host.drafts.filter((draft) => draft.kind === kind),
      deleteProject: async () => {
        host.isDeleted = true;
      },
      async writeFile() {
        if (host.isDeleted) throw new Error('Project not found');
        // Somebody else has written to the file.
        return false;
      },
      listCloudProjects: () =>
        new Promise((resolve) => {
          host.answerCloud = resolve;
        }),
    },
    { get: (known, name) => Reflect.get(known, name) ?? (async () => []) },
  ),
}));

vi.stubGlobal('ResizeObserver', class {});
const { useConversationStore } = await import('./conversationStore');
const { useProjectSiteStore } = await import('./projectSiteStore');
const { toast, useToastStore } = await import('./toastStore');
const { useWorkspaceStore } = await import('./workspaceStore');

test('a conversation that begins while lists are read stays in them, and selected', async () => {
  const store = useConversationStore.getState;
  useConversationStore.setState({
    projects: [{ id: 'a' }, { id: 'b' }] as never,
    projectConversations: { a: [record('old')], b: [record('other')] },
  });
  useWorkspaceStore.getState().setSelection('a', 'new');
  const reading = [store().refreshProjectData('a'), store().refreshAllConversations()];
  const begun = [record('new'), record('old')];
  useConversationStore.setState({
    projectConversations: { ...store().projectConversations, a: begun },
  });
  for (const answer of host.lists) answer(['old']);
  await Promise.all(reading);
  expect(useWorkspaceStore.getState().selectedConversationId).toBe('new');
  expect(store().projectConversations).toEqual({ a: begun, b: [record('old')] });

  // What says the same is the same: nothing is drawn anew for it.
  const before = store().projectConversations.b;
  const again = store().refreshAllConversations();
  for (const answer of host.lists) answer(['old']);
  await again;
  expect(store().projectConversations.b).toBe(before);
});

test('a skill that is removed while the lists are read does not come back with them', async () => {
  const store = useConversationStore.getState;
  host.skills = ['对白打磨'];
  const reading = store().refreshProjectData('a');
  host.skills = [];
  await store().reloadSelectedProjectSkills();
  for (const answer of host.lists) answer(['old']);
  await reading;
  expect(store().skills).toEqual([]);
});

test('a late list of files does not take the place of a newer one', async () => {
  const store = useConversationStore.getState;
  let answerLate = (_files: readonly string[]) => {};
  host.listFiles = () =>
    new Promise((resolve) => {
      answerLate = resolve;
    });
  const first = store().refreshReferenceFiles();
  host.listFiles = async () => ['第一章.md', '第二章.md'];
  await store().refreshReferenceFiles();
  answerLate(['第一章.md']);
  await first;
  expect(store().referenceFiles).toEqual(['第一章.md', '第二章.md']);
});

/** Answers whatever else is asked until then. */
const until = (check: () => void) =>
  vi.waitFor(() => {
    for (const answer of host.lists) answer([]);
    check();
  });
/** Reads the works up to the point at which the cloud is asked, and answers how to go on. */
const read = async () => {
  host.answerCloud = undefined;
  let isOver = false;
  void useConversationStore
    .getState()
    .refreshProjects()
    .then(() => {
      isOver = true;
    });
  await until(() => expect(host.answerCloud).toBeDefined());
  return async (works: readonly object[]) => {
    host.answerCloud?.(works);
    await until(() => expect(isOver).toBe(true));
  };
};

test('the works on this machine are there while the cloud is silent', async () => {
  const store = useConversationStore.getState;
  useConversationStore.setState({ projects: [], projectConversations: {} });
  const answer = await read();
  expect(store()).toMatchObject({ isLoadingProjects: false, projects: [here] });
  await answer([inCloud]);
  expect(store().projects).toEqual([here, inCloud]);

  // What the author begins and deletes meanwhile, an answer from before does not know.
  const answerLate = await read();
  const begun = { id: 'begun', location: 'cloud' };
  useConversationStore.setState({ projects: [begun, here] as never });
  await answerLate([inCloud]);
  expect(store().projects).toEqual([here, begun]);
});

test('a silent cloud is told of once, until it has answered again', async () => {
  const tell = vi.spyOn(toast, 'error');
  const told: number[] = [];
  for (const isSilent of [true, true, false, true]) {
    tell.mockClear();
    const answer = await read();
    await answer(isSilent ? (Promise.reject(new Error('断网')) as never) : []);
    told.push(tell.mock.calls.length);
  }
  expect(told).toEqual([1, 0, 0, 1]);
});

test('a conversation in which a run works says so also after the lists were read anew', async () => {
  const store = useConversationStore.getState;
  useConversationStore.setState({
    projects: [{ id: 'a' }] as never,
    projectConversations: { a: [record('chat'), record('other')] },
    runningRunTokens: { 'a:chat': 'run' },
  });
  const reading = store().refreshAllConversations();
  for (const answer of host.lists) answer(['chat', 'other']);
  await reading;
  expect(store().projectConversations.a?.map(({ status }) => status)).toEqual([
    'running',
    undefined,
  ]);
});

test('a deleted work leaves no overview behind, where its folder may come back as another kind', async () => {
  const store = useConversationStore.getState;
  for (const [deleted, left] of [
    ['other', 'here'],
    ['here', null],
  ] as const) {
    useProjectSiteStore.setState({ projectId: 'here' });
    await store().deleteProject({ id: deleted, name: '雾渡', location: 'local' } as never);
    const { dialogRequest } = store();
    if (dialogRequest?.kind === 'confirm') await dialogRequest.onConfirm();
    expect(useProjectSiteStore.getState().projectId).toBe(left);
  }
});

test('whoever deletes a work hears of the words that wait outside its files, and of none once it is gone', async () => {
  const store = useConversationStore.getState;
  const workspace = useWorkspaceStore.getState;
  const [path, text] = ['正文/第一章.md', '雾散。'];
  host.drafts = [{ kind: 'document', name: path, startedFrom: '雾。', text }];
  const ask = async (takesFolder: boolean) => {
    host.takesFolder = takesFolder;
    await store().deleteProject({ id: 'here', name: '雾渡', location: 'local' } as never);
    const { dialogRequest } = store();
    if (dialogRequest?.kind !== 'confirm') throw new Error('Nothing was asked.');
    return dialogRequest;
  };
  useToastStore.getState().clear();
  workspace().setSelection('here', null);
  workspace().addRightPanelFileTab();
  workspace().setSelectedFile({ path, content: '雾。' });
  workspace().setDraftFileContent(text);
  expect((await ask(true)).description).not.toContain(path);
  const { description, onConfirm } = await ask(false);
  expect(description).toContain(`「${path}」`);
  await onConfirm();
  await new Promise((resolve) => setTimeout(resolve, 10));
  expect(useToastStore.getState().toasts).toEqual([]);
});

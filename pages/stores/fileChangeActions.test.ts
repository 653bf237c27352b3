import { expect, test, vi } from 'vitest';
import type { ConversationStoreAccess } from './conversationState';

const kept = new Map<string, string>();
vi.stubGlobal('window', {
  localStorage: {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, text: string) => kept.set(key, text),
  },
});
/** The changes before which their files were as they are. */
const asBefore = vi.hoisted((): string[] => []);
const revertFileChanges = vi.hoisted(() =>
  vi.fn(async (..._asked: unknown[]) => ({
    reverted: ['正文/第一章.md'],
    changeIds: ['1'],
    skipped: [],
  })),
);
vi.mock('../bridge/bridge', () => ({
  bridge: {
    revertFileChanges,
    applyFileChanges: async () => ({ applied: ['正文/第一章.md'], changeIds: ['1'], skipped: [] }),
    listRevertedChanges: async () => asBefore,
  },
}));

const change = { id: '1', action: 'modify', path: '正文/第一章.md', status: 'applied' } as const;

/** The actions of a page that has just been opened. */
async function openPage() {
  vi.resetModules();
  const { fileChangeActions } = await import('./fileChangeActions');
  const store = {
    selectedProject: { id: '雾渡' },
    messages: ['1', '2'].map((id) => ({
      events: [{ type: 'file-change', changes: [{ ...change, id }] }],
    })),
    showNotice() {},
    async refreshProjectData() {},
  };
  const set = vi.fn<ConversationStoreAccess['set']>();
  const get = () => store as unknown as ReturnType<ConversationStoreAccess['get']>;
  const actions = fileChangeActions({ get, set, writeState: set });
  const confirm = async () => {
    const dialog = set.mock.lastCall?.[0].dialogRequest;
    if (dialog?.kind === 'confirm') await dialog.onConfirm();
  };
  return { ...actions, confirm };
}

test('what the author took back stays marked so the next day, until it is put in again', async () => {
  // Somebody has written to the file since, and nothing in it tells of the undo. An earlier change stays.
  const today = await openPage();
  const both = [{ ...change, id: '0' }, change];
  await today.revertChangedFiles(both);
  await today.confirm();
  const tomorrow = await openPage();
  expect([...(await tomorrow.findRevertedChanges(both))]).toEqual([['1', '已撤销']]);
  await tomorrow.applyChangedFiles([change]);
  await tomorrow.confirm();
  expect((await (await openPage()).findRevertedChanges([change])).size).toBe(0);
});

test.each([
  ['made a file as it was before', 'modify', undefined, '已撤销'],
  // Applied again, it would stand in two places.
  ['moved its new file', 'create', '后来移走', '不在原处'],
] as const)('a reply is not undone by a later one that %s', async (_how, action, first, second) => {
  asBefore.splice(0, 2, '1', '2');
  const { findRevertedChanges } = await openPage();
  const stateAfter = async (id: string) =>
    (await findRevertedChanges([{ ...change, id, action }])).get(id);
  expect([await stateAfter('1'), await stateAfter('2')]).toEqual([first, second]);
});

test('an undo names what stands of the rest of a reply, and nothing that its author has moved', async () => {
  const rest = ['moved', 'there'].map((id) => ({ ...change, id, action: 'create' as const }));
  asBefore.splice(0, 2, 'moved');
  const { revertChangedFiles, confirm } = await openPage();
  await revertChangedFiles([change], { others: rest });
  await confirm();
  expect(revertFileChanges).toHaveBeenLastCalledWith('雾渡', [change], rest.slice(1));
});

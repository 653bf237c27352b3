import { expect, test, vi } from 'vitest';
import type { ConversationStoreAccess } from './conversationState';

const kept = new Map<string, string>();
vi.stubGlobal('window', {
  localStorage: {
    getItem: (key: string) => kept.get(key) ?? null,
    setItem: (key: string, text: string) => kept.set(key, text),
  },
});
/** The files that are as they were before. */
const asBefore = vi.hoisted((): string[] => []);
vi.mock('../bridge/bridge', () => ({
  bridge: {
    revertFileChanges: async () => ({ reverted: ['正文/第一章.md'], skipped: [] }),
    applyFileChanges: async () => ({ applied: ['正文/第一章.md'], skipped: [] }),
    listRevertedFiles: async () => asBefore,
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
  // Somebody has written to the file since, and nothing in it tells of the undo.
  const today = await openPage();
  today.revertChangedFiles([change]);
  await today.confirm();
  const tomorrow = await openPage();
  expect([...(await tomorrow.findRevertedFiles([change])).values()]).toEqual(['已撤销']);
  tomorrow.applyChangedFiles([change]);
  await tomorrow.confirm();
  expect((await (await openPage()).findRevertedFiles([change])).size).toBe(0);
});

test.each([
  ['made a file as it was before', 'modify', undefined, '已撤销'],
  // Applied again, it would stand in two places.
  ['moved its new file', 'create', '后来移走', '不在原处'],
] as const)('a reply is not undone by a later one that %s', async (_how, action, first, second) => {
  asBefore.splice(0, 1, change.path);
  const { findRevertedFiles } = await openPage();
  const stateAfter = async (id: string) =>
    (await findRevertedFiles([{ ...change, id, action }])).get(change.path);
  expect([await stateAfter('1'), await stateAfter('2')]).toEqual([first, second]);
});

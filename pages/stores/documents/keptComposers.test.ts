import { expect, test, vi } from 'vitest';
import { editKey } from '../../../shared/messageQueue';
import type { DraftKind, KeptDraft } from '../../../shared/records/draft';
import type { QueuedMessage } from '../../../shared/records/messageQueue';

const { kept, running } = vi.hoisted(() => ({
  kept: new Map<string, KeptDraft>(),
  running: [] as object[],
}));
vi.mock('../../bridge/bridge', () => ({
  bridge: {
    readDrafts: async (projectId: string, kind: DraftKind) =>
      [...kept.values()].filter(
        (draft) => draft.kind === kind && draft.name.startsWith(`${projectId}:`),
      ),
    keepDraft: async (_projectId: string, draft: KeptDraft) =>
      void kept.set(`${draft.kind} ${draft.name}`, draft),
    forgetDraft: async (_projectId: string, kind: DraftKind, name: string) =>
      void kept.delete(`${kind} ${name}`),
    conversationQueueCommand: async () => ({ messages: running }),
  },
}));

/** The pages as they are loaded anew: several parts ask for the composers at once. */
async function load() {
  vi.resetModules();
  const composers = await import('./keptComposers');
  const { useWorkspaceStore } = await import('../workspaceStore');
  const answers = await import('../questionAnswers');
  void composers.recallComposers(['雾渡']);
  await composers.recallComposers(['雾渡', '灯']);
  return { ...composers, ...answers, workspace: useWorkspaceStore.getState };
}

test('what stands in a composer outlasts a crash, until it is sent or its project goes', async () => {
  const before = await load();
  before.workspace().setSelection('雾渡', null);
  before.workspace().openNewSheet();
  before.workspace().setInstruction('写开头');
  before.workspace().setSelectedConversationId('a');
  before.workspace().setInstruction('接着写');
  const cover = { kind: 'image', label: '封面.png', path: '/封面.png' } as const;
  before.workspace().addExternalReferences([cover]);
  await before.keepComposers();

  const { workspace, keepComposers, forgetComposers } = await load();
  workspace().setSelection('雾渡', null);
  workspace().setSelectedConversationId('a');
  expect(workspace()).toMatchObject({ instruction: '接着写', externalReferences: [cover] });
  workspace().setInstruction('');
  workspace().clearExternalReferences();
  await keepComposers();
  expect([...kept.keys()]).toEqual(['composer 雾渡:__draft__']);
  forgetComposers('雾渡');
  workspace().openNewSheet();
  expect(workspace().instruction).toBe('');
});

test('a work that is listed only later gets no words twice', async () => {
  const { workspace, keepComposers, recallComposers } = await load();
  workspace().setSelection('新作', null);
  workspace().setInstruction('写开头');
  await keepComposers();
  await recallComposers(['新作']);
  expect(workspace().instruction).toBe('写开头');
});

test('answers outlast the page while their question waits, and else stand in the composer', async () => {
  const key = '雾渡:a';
  const answering = { asked: '[]', index: 0, drafts: {}, words: '谁是主角？ 周浔' };
  const first = await load();
  first.keepAnswering(key, answering);
  await first.keepComposers();

  running.push({ status: 'running', input: { projectId: '雾渡', conversationId: 'a' } });
  const reloaded = await load();
  expect(reloaded.useAnswerStore.getState()[key]).toEqual(answering);

  running.pop();
  const { workspace, keepComposers, useAnswerStore } = await load();
  workspace().setSelection('雾渡', 'a');
  expect([useAnswerStore.getState()[key], workspace().instruction]).toEqual([
    undefined,
    answering.words,
  ]);
  await keepComposers();
  expect([...kept.keys()].filter((name) => name.endsWith(key))).toEqual([`composer ${key}`]);
});

test('a waiting message that was half rewritten is held back also by the next page', async () => {
  const message = { id: 'm', input: { projectId: '雾渡' } } as QueuedMessage;
  const edits = async () => import('../queuedEdits');
  const { keepComposers } = await load();
  const { useQueuedEdits } = await edits();
  useQueuedEdits.setState({ [editKey(message)]: '写渡口，要' });
  await keepComposers();
  await load();
  expect((await edits()).isEdited(message)).toBe(true);
  (await edits()).forgetOtherEdits([]);
  expect((await edits()).isEdited(message)).toBe(false);
});

import { expect, test, vi } from 'vitest';
import type { DraftKind, KeptDraft } from '../../../shared/records/draft';

const kept = vi.hoisted(() => new Map<string, KeptDraft[]>());
vi.mock('../../bridge/bridge', () => ({
  bridge: {
    readDrafts: async (projectId: string, kind: DraftKind) =>
      (kept.get(projectId) ?? []).filter((draft) => draft.kind === kind),
    keepDraft: async (projectId: string, draft: KeptDraft) =>
      void kept.set(projectId, [...(kept.get(projectId) ?? []), draft]),
  },
}));

const entries = new Map<string, string>();
vi.stubGlobal('window', {
  localStorage: {
    get length() {
      return entries.size;
    },
    key: (index: number) => [...entries.keys()][index] ?? null,
    getItem: (key: string) => entries.get(key) ?? null,
    removeItem: (key: string) => void entries.delete(key),
  },
});

const { moveOlderDrafts } = await import('./olderDrafts');

test('what an earlier version kept in page storage is handed over, and never over newer words', async () => {
  const lay = () => {
    entries.set('inkloom.draft:雾渡:正文/第1章: 雾.md', '{"startedFrom":"雾。","text":"雾起。"}');
    const states = {
      '雾渡:__draft__': { conversationMode: 'free', instruction: '写开头' },
      '雾渡:a': { conversationMode: 'free', instruction: '' },
      '没了:b': { conversationMode: 'free', instruction: '旧话' },
    };
    const state = { conversationComposerStateByKey: states };
    entries.set('quenda:workspace', JSON.stringify({ state, version: 1 }));
  };
  lay();
  await moveOlderDrafts(['雾渡']);
  const document = {
    kind: 'document',
    name: '正文/第1章: 雾.md',
    text: '雾起。',
    startedFrom: '雾。',
  };
  const composer = { kind: 'composer', name: '雾渡:__draft__', text: '写开头' };
  expect(kept.get('雾渡')).toEqual(expect.arrayContaining([document, composer]));
  expect([kept.size, entries.size]).toEqual([1, 0]);
  // A crash brings the entries back, and the author has typed on.
  lay();
  const newer = [{ ...document, text: '雾起了。' } as KeptDraft, { ...composer } as KeptDraft];
  kept.set('雾渡', newer);
  await moveOlderDrafts(['雾渡']);
  expect(kept.get('雾渡')).toEqual(newer);
});

import { beforeEach, expect, test, vi } from 'vitest';
import type { ExpertRecord } from '../../shared/records/expert';

vi.stubGlobal('ResizeObserver', class {});
vi.stubGlobal('window', { addEventListener: () => {} });
const { DEFAULT_CONVERSATION_MODE } = await import('./conversationModes');
const { useConversationStore } = await import('./conversationStore');
const { maxPinnedExperts } = await import('./expertPins');
const { useWorkspaceStore } = await import('./workspaceStore');

const store = () => useConversationStore.getState();
const expert = (id: string) => ({ id, name: id, enabled: true }) as ExpertRecord;
const many = Array.from({ length: maxPinnedExperts + 1 }, (_, i) => `local-expert-${i}`);

beforeEach(() => {
  useConversationStore.setState({ experts: many.map(expert), dialogRequest: null });
});

test('a pin whose expert is gone takes no place, and stays as long as there is room', async () => {
  const gone = 'local-expert-gone';
  useConversationStore.setState({ pinnedExpertIds: [gone, ...many.slice(0, 6)] });
  await store().setExpertPinned(many[6] ?? '', true);
  expect(store().pinnedExpertIds).toEqual([gone, ...many.slice(0, 7)]);
  await store().setExpertPinned(many[7] ?? '', true);
  expect(store().pinnedExpertIds).toEqual(many.slice(0, 8));
  await store().setExpertPinned(many[8] ?? '', true);
  expect(store().pinnedExpertIds).toEqual(many.slice(0, 8));
  expect(store().dialogRequest?.title).toBe('常驻专家已达上限');
});

test('only a conversation that has begun asks for another expert once its own is deleted', () => {
  store().initialize();
  const workspace = () => useWorkspaceStore.getState();
  workspace().setSelection('work', 'begun');
  workspace().setConversationMode('local-expert-gone');
  expect(workspace().conversationMode).toBe('local-expert-gone');
  workspace().openNewSheet();
  expect(workspace().conversationMode).toBe(DEFAULT_CONVERSATION_MODE);
  workspace().setInstruction('开头');
  workspace().setConversationMode(many[0] ?? '');
  useConversationStore.setState({ experts: [expert(many[1] ?? '')] });
  workspace().setActivePage('workspace');
  expect(workspace()).toMatchObject({
    conversationMode: DEFAULT_CONVERSATION_MODE,
    instruction: '开头',
  });
});

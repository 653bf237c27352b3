import { expect, test } from 'vitest';
import type { ConversationStoreAccess } from './conversationState';
import { navigationActions } from './navigationActions';

test('news that nobody asked for wait behind an open question, and none is lost', () => {
  let state = { dialogRequest: null, waitingNotices: [] } as unknown as ReturnType<
    ConversationStoreAccess['get']
  >;
  const set = (change: object) => {
    state = { ...state, ...change };
  };
  const actions = navigationActions({ get: () => state, set, writeState: set });
  const close = () => actions.handleDialogOpenChange(false);
  const waiting = () => state.waitingNotices.map(({ title }) => title);
  const onConfirm = () => {};
  actions.ask({ kind: 'prompt', title: '重命名项目', label: '', value: '', onConfirm });
  actions.showNotice('云端作品', '已复制到这台电脑。', 0);
  actions.showNotice('消息队列已暂停', '未能启动。', 0);
  expect(state.dialogRequest?.title).toBe('重命名项目');
  close();
  expect(state.dialogRequest).toBeNull();
  expect(waiting()).toEqual(['云端作品', '消息队列已暂停']);
  close();
  expect(waiting()).toEqual(['消息队列已暂停']);
});

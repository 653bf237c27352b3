import { beforeEach, expect, test } from 'vitest';
import type { RunReference } from '../../shared/records/run';
import { useWorkspaceStore } from './workspaceStore';

const workspace = () => useWorkspaceStore.getState();

beforeEach(() => {
  workspace().setSelection('book', 'a');
});

test('each conversation keeps its text and its expert, also one that has not begun', () => {
  workspace().setInstruction('把第一夜写完');
  workspace().setConversationMode('free');
  workspace().setSelectedConversationId('b');
  workspace().setConversationMode('expert-writer');
  expect(workspace().instruction).toBe('');

  workspace().setSelectedConversationId(null);
  workspace().setInstruction('草稿');
  workspace().setSelectedConversationId('a');
  expect([workspace().instruction, workspace().conversationMode]).toEqual(['把第一夜写完', 'free']);
  workspace().openNewSheet();
  expect(workspace().instruction).toBe('草稿');
});

test('what lies beside a message stays with its conversation, and so does the expert', () => {
  const quote: RunReference = {
    kind: 'selection',
    label: '第1章.md',
    path: '第1章.md',
    content: '雾',
  };
  workspace().setConversationMode('expert-drama');
  workspace().addExternalReferences([quote]);
  workspace().setSelection('lamp', 'x');
  expect(workspace().externalReferences).toEqual([]);
  workspace().setSelection('book', null);
  workspace().setConversationMode('free');
  workspace().setSelection('lamp', 'x');
  expect(workspace().conversationMode).toBe('expert-drama');
  workspace().setSelection('book', 'a');
  expect(workspace()).toMatchObject({
    conversationMode: 'expert-drama',
    externalReferences: [quote],
  });
  workspace().clearExternalReferences();
});

test('the first message goes along to another work, unless one waits there', () => {
  const text = () => [workspace().selectedProjectId, workspace().instruction];
  workspace().openNewSheet();
  workspace().setInstruction('开头');
  const [quote, file] = [
    { kind: 'selection', label: '第1章.md', path: '第1章.md' },
    { kind: 'external-file', label: '旧案.md', path: '/home/旧案.md' },
  ] as const;
  workspace().addExternalReferences([quote, file]);
  workspace().moveNewSheet('b', '/works/雾渡');
  expect(text()).toEqual(['b', '开头']);
  // There the other work may have a chapter of this name.
  expect(workspace().externalReferences).toEqual([
    { ...quote, path: '/works/雾渡/第1章.md' },
    file,
  ]);
  workspace().clearExternalReferences();
  workspace().moveNewSheet('book', '/works/灯');
  workspace().setInstruction('另一个开头');
  workspace().setSelection('b', null);
  workspace().openNewSheet();
  workspace().setInstruction('等着');
  workspace().moveNewSheet('book', '/works/灯');
  expect(text()).toEqual(['book', '另一个开头']);
  workspace().moveNewSheet('b', '/works/雾渡');
  expect(text()).toEqual(['b', '等着']);
});

test('another work begins with all of its files', () => {
  workspace().setSearchQuery('第一夜');
  workspace().setSelection('book', 'b');
  expect(workspace().searchQuery).toBe('第一夜');
  workspace().setSelection('b', null);
  expect(workspace().searchQuery).toBe('');
});

test('a suggestion is added once to what stands in the composer', () => {
  workspace().setInstruction('先别接着写');
  for (const text of ['接着写', '接着写', '第二章']) workspace().addToInstruction(text);
  expect(workspace().instruction).toBe('先别接着写\n接着写\n第二章');
});

test('one thing is attached once', () => {
  const selection = (startLine: number): RunReference => ({
    kind: 'selection',
    label: '第一夜',
    path: '正文/第一夜.md',
    range: { startLine, endLine: 9 },
    content: '雾',
  });
  workspace().addExternalReferences([selection(1), selection(2), selection(1)]);
  workspace().addExternalReferences([selection(2), { kind: 'file', label: 'a', path: 'a' }]);
  expect(workspace().externalReferences).toHaveLength(2);
  workspace().removeExternalReference('正文/第一夜.md');
  expect(workspace().externalReferences).toEqual([]);
});

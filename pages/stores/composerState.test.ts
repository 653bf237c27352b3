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

test('the first message goes along to another work, unless one waits there', () => {
  const text = () => [workspace().selectedProjectId, workspace().instruction];
  workspace().openNewSheet();
  workspace().setInstruction('开头');
  workspace().moveNewSheet('b');
  expect(text()).toEqual(['b', '开头']);
  workspace().moveNewSheet('book');
  workspace().setInstruction('另一个开头');
  workspace().setSelection('b', null);
  workspace().openNewSheet();
  workspace().setInstruction('等着');
  workspace().moveNewSheet('book');
  expect(text()).toEqual(['book', '另一个开头']);
  workspace().moveNewSheet('b');
  expect(text()).toEqual(['b', '等着']);
});

test('another work begins with all of its files', () => {
  workspace().setSearchQuery('第一夜');
  workspace().setSelection('book', 'b');
  expect(workspace().searchQuery).toBe('第一夜');
  workspace().setSelection('b', null);
  expect(workspace().searchQuery).toBe('');
});

test('a suggestion is added to what stands in the composer', () => {
  workspace().setInstruction('');
  workspace().addToInstruction('接着写');
  workspace().addToInstruction('第二章');
  expect(workspace().instruction).toBe('接着写\n第二章');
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

import { beforeEach, expect, test } from 'vitest';
import type { RunReference } from '../../shared/records/run';
import { useWorkspaceStore } from './workspaceStore';

const workspace = () => useWorkspaceStore.getState();

beforeEach(() => {
  workspace().setSelectedProjectId('book');
  workspace().setSelectedConversationId('a');
});

test('each conversation keeps its text and its expert; a new one begins empty', () => {
  workspace().setInstruction('把第一夜写完');
  workspace().setConversationMode('free');
  workspace().setSelectedConversationId('b');
  workspace().setConversationMode('expert-writer');
  expect(workspace().instruction).toBe('');

  workspace().setSelectedConversationId(null);
  workspace().setInstruction('草稿');
  workspace().setSelectedConversationId('a');
  expect([workspace().instruction, workspace().conversationMode]).toEqual(['把第一夜写完', 'free']);
  workspace().setSelectedConversationId(null);
  expect(workspace().instruction).toBe('');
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

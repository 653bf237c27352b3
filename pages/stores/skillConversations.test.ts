import { beforeEach, expect, test, vi } from 'vitest';
import type { SkillRecord } from '../../shared/records/skill';
import { bridge } from '../bridge/bridge';
import type { ListedProject } from '../bridge/projectOperations';

vi.stubGlobal('ResizeObserver', class {});
vi.stubGlobal('window', {});
const { useConversationStore } = await import('./conversationStore');
const { askBeforeNewSheet, CREATE_SKILL, startSkillConversation } = await import(
  './skillConversations'
);
const { useWorkspaceStore } = await import('./workspaceStore');

const workspace = () => useWorkspaceStore.getState();
const question = () => useConversationStore.getState().dialogRequest;

const skill = (skillKey: string, more: Partial<SkillRecord> = {}): SkillRecord => ({
  id: skillKey,
  skillKey,
  name: skillKey,
  path: '',
  source: 'user',
  installed: true,
  ...more,
});

beforeEach(() => {
  const project = { id: 'p', name: '雾渡' } as ListedProject;
  const skills = [skill(CREATE_SKILL), skill('user/a', { availability: 'needs-setup' })];
  useConversationStore.setState({
    projects: [project],
    selectedProject: project,
    skills,
    dialogRequest: null,
  });
  workspace().setSelection('p', null);
  workspace().setInstruction('');
  workspace().setSelection('p', 'c');
  workspace().setConversationMode('expert-writer');
  workspace().setInstruction('');
});

test('a skill begins a free conversation, and only the author gives up what was typed', async () => {
  workspace().setInstruction('没写完');
  await startSkillConversation(CREATE_SKILL);
  expect([workspace().instruction, question()?.title]).toEqual(['没写完', '开始新的技能对话？']);
  const request = question();
  if (request?.kind === 'confirm') await request.onConfirm();
  expect(workspace()).toMatchObject({
    selectedConversationId: null,
    conversationMode: 'free',
    instruction: `/${CREATE_SKILL} 我想创建一个技能，用于...`,
  });
  workspace().setSelection('p', 'c');
  expect(workspace()).toMatchObject({ conversationMode: 'expert-writer', instruction: '' });

  // The next one begins with the author's own expert.
  workspace().openNewSheet();
  workspace().beginConversation('p', 'skill');
  expect(workspace().conversationMode).toBe('free');
  workspace().openNewSheet();
  expect(workspace().conversationMode).toBe('expert-writer');
});

test('words that wait in the new sheet are asked about, an untouched beginning is not', async () => {
  await startSkillConversation(CREATE_SKILL);
  workspace().setSelection('p', 'c');
  await startSkillConversation(CREATE_SKILL);
  expect(question()).toBeNull();
  workspace().setInstruction('一句开头');
  workspace().setSelection('p', 'c');
  await startSkillConversation(CREATE_SKILL);
  expect(question()?.title).toBe('开始新的技能对话？');
});

test('an expert begins without a question where the conversation keeps its words', () => {
  workspace().setInstruction('没写完');
  const begin = vi.fn();
  askBeforeNewSheet(begin);
  expect([begin.mock.calls.length, question()]).toEqual([1, null]);
  workspace().setSelection('p', null);
  workspace().setInstruction('一句开头');
  askBeforeNewSheet(begin);
  expect([begin.mock.calls.length, question()?.title]).toEqual([1, '开始新的对话？']);
});

test('what the registry offers is installed on its first use', async () => {
  const offered = { id: 'outline', source: 'system', installed: false } as const;
  useConversationStore.setState({ skills: [skill('builtin/outline', offered)] });
  const install = vi.spyOn(bridge, 'installRemoteSkill');
  await startSkillConversation('builtin/outline');
  await vi.waitFor(() => expect(workspace().instruction).toBe('/builtin/outline '));
  expect(install).toHaveBeenCalledWith('p', 'outline');

  // The author has left the market meanwhile, and writes.
  workspace().setActivePage('skills');
  install.mockImplementationOnce(async () => {
    workspace().setActivePage('workspace');
    workspace().setSelection('p', 'c');
    workspace().setInstruction('雾散了');
    return {} as Awaited<ReturnType<typeof bridge.installRemoteSkill>>;
  });
  useConversationStore.setState({ skills: [skill('builtin/outline', offered)] });
  await startSkillConversation('builtin/outline');
  await new Promise(setImmediate);
  expect([workspace().instruction, question()]).toEqual(['雾散了', null]);
});

test.each(['user/a', 'user/gone'])(
  '%s cannot be used now, and its author hears why',
  async (key) => {
    await startSkillConversation(key);
    expect(question()?.title).toBe('技能暂不可用');
    expect(workspace().selectedConversationId).toBe('c');
  },
);

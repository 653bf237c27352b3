import { randomUUID } from 'node:crypto';
import { beforeAll, expect, test, vi } from 'vitest';
import type { ProjectRecord } from '../../../shared/records/project';
import { createConversation, readConversation } from '../../projects/conversations';
import { createProject } from '../../projects/newProject';
import { normalizeAgentRunInput } from '../run/runInput';
import { cancelQueuedAgentRun, conversationQueueHandlers } from './messageQueue';

vi.mock('../../auth/authService', () => ({
  getDesktopAuthState: async () => ({ status: 'signed-in', user: { id: 'u' } }),
}));
const { conversationQueueCommand: command, runQueuedMessage } = conversationQueueHandlers;

let project: ProjectRecord;
let conversationId: string;
beforeAll(async () => {
  project = await createProject({ name: '雾渡' });
  conversationId = (await createConversation(project.id)).id;
});

async function queue(instruction: string, references: readonly object[] = []): Promise<string> {
  const clientRunId = randomUUID();
  const place = { projectId: project.id, conversationId, clientRunId };
  const input = normalizeAgentRunInput({ ...place, instruction, references });
  await command({ type: 'enqueue', input });
  return clientRunId;
}
const remove = (id: string) => command({ type: 'remove', id });
const written = async () =>
  (await readConversation(project.id, conversationId)).map(({ content }) => content);

test('a message that never became a run outlasts its entry, unless it only waited', async () => {
  const refused = await queue('看看这个', [{ kind: 'file', label: '旧稿.md', path: '旧稿.md' }]);
  await expect(runQueuedMessage(refused, undefined as never)).rejects.toThrow('引用文件已不存在');
  const told = ['看看这个', '# 对话执行失败\n失败原因：引用文件已不存在：旧稿.md'];
  expect(await written()).toEqual(told);
  await remove(refused);

  const stopped = await queue('写一章');
  await cancelQueuedAgentRun(stopped);
  await remove(stopped);
  await remove(await queue('算了'));
  expect(await written()).toEqual([...told, '写一章']);
});

import { beforeEach, expect, test, vi } from 'vitest';
import type { ConversationQueueState } from '../../../host/agent/queue/queueState';
import type { ConversationQueueCommand } from '../../../shared/records/messageQueue';

interface AgentAtWork {
  readonly reply: (content: string) => void;
  readonly stop: () => void;
}

/** The host's own queue, with an agent that answers when the test says so. */
const host = vi.hoisted(() => ({
  state: undefined as unknown as ConversationQueueState,
  agents: new Map<string, AgentAtWork>(),
  conversations: [] as never[],
}));

vi.mock('../../bridge/bridge', async () => {
  const { applyQueueCommand, claimMessage, findRun, queueOf, settleMessage } = await import(
    '../../../host/agent/queue/queueState'
  );
  const operations = {
    async conversationQueueCommand(command: ConversationQueueCommand) {
      host.state = applyQueueCommand(host.state, 'u', command);
      return queueOf(host.state, 'u');
    },
    async runQueuedMessage(id: string) {
      host.state = claimMessage(host.state, 'u', id, () => false);
      const message = queueOf(host.state, 'u').messages.find((candidate) => candidate.id === id);
      const { instruction = '', clientRunId = '' } = message?.input ?? {};
      const settle = (isDone: boolean) => {
        host.agents.delete(instruction);
        host.state = settleMessage(host.state, 'u', id, isDone);
      };
      return new Promise((done, fail) => {
        host.agents.set(instruction, {
          reply(content) {
            settle(true);
            done({ id, title: '', content, runId: clientRunId });
          },
          stop() {
            settle(false);
            fail(new Error(`RunCancelledError: Run cancelled: ${clientRunId}`));
          },
        });
      });
    },
    async cancelAgentRun(runId: string) {
      const instruction = findRun(host.state, runId)?.message.input.instruction ?? '';
      // The agent's commands take a moment to end.
      setTimeout(() => host.agents.get(instruction)?.stop(), 150);
    },
    listProjects: async () => [project],
    listConversations: async () => host.conversations,
  };
  return {
    bridge: new Proxy(operations, {
      get: (known, name) => Reflect.get(known, name) ?? (async () => []),
    }),
  };
});

vi.stubGlobal('ResizeObserver', class {});
vi.stubGlobal('requestAnimationFrame', (action: () => void) => setTimeout(action));

const { restoreQueueState } = await import('../../../host/agent/queue/queueState');
const { useAuthStore } = await import('../../stores/authStore');
const { useConversationStore } = await import('../../stores/conversationStore');
const { useWorkspaceStore } = await import('../../stores/workspaceStore');

const project = { id: 'w', name: '雾渡', folderPath: '/w' } as never;
const store = () => useConversationStore.getState();
const say = (text: string) => store().handleSubmit(undefined, text);
const agentFor = (text: string) =>
  vi.waitFor(() => {
    const agent = host.agents.get(text);
    if (!agent) throw new Error(`No agent works on ${text}`);
    return agent;
  });
const waiting = () => store().messageQueue.messages.map(({ input }) => input.instruction);
const lastMessage = () => store().messages.at(-1);
const shown = (content: string) =>
  vi.waitFor(() =>
    expect(lastMessage()).toMatchObject({ content, presentationPhase: 'completed' }),
  );

let round = 0;
beforeEach(() => {
  round += 1;
  host.state = restoreQueueState(null);
  host.agents.clear();
  useAuthStore.setState({ state: { status: 'signed-in', user: { id: 'u' } } as never });
  useWorkspaceStore.getState().setSelectedProjectId('w');
  useWorkspaceStore.getState().setSelectedConversationId(`c${round}`);
  host.conversations = [{ id: `c${round}`, projectId: 'w', title: '' } as never];
  useConversationStore.setState({ projects: [project], conversations: host.conversations });
  store().updateMessageQueue({ type: 'list' });
});

test('messages of one conversation take turns, each once the reply before it stands', async () => {
  await say('第一条');
  const first = await agentFor('第一条');
  await say('第二条');
  expect(waiting()).toEqual(['第一条', '第二条']);
  expect(host.agents.has('第二条')).toBe(false);
  first.reply('一写好了。');
  (await agentFor('第二条')).reply('二写好了。');
  await shown('二写好了。');
  expect(store().messages.map(({ content }) => content)).toEqual([
    '第一条',
    '一写好了。',
    '第二条',
    '二写好了。',
  ]);
  await vi.waitFor(() => expect(waiting()).toEqual([]));
});

test('a message does not start while its author rewrites it', async () => {
  await say('第一条');
  const first = await agentFor('第一条');
  await say('第二条');
  const second = store().messageQueue.messages[1] as never;
  const letGo = store().holdQueuedMessage(second);
  first.reply('好。');
  await shown('好。');
  await vi.waitFor(() => expect(waiting()).toEqual(['第二条']));
  expect(host.agents.size).toBe(0);
  letGo();
  await agentFor('第二条');
});

test('after a stop the next message goes on at once, in the place of the stopped one', async () => {
  await say('慢慢写');
  await agentFor('慢慢写');
  store().cancelGeneration();
  expect(lastMessage()?.content).toBe('已结束本次对话。');
  await say('快些写');
  (await agentFor('快些写')).reply('好。');
  await shown('好。');
});

test('after a stop messages that waited already come first, when their author says so', async () => {
  await say('慢慢写');
  await agentFor('慢慢写');
  await say('第二条');
  store().cancelGeneration();
  await say('第三条');
  expect(waiting()).toEqual(['慢慢写', '第二条', '第三条']);
  expect(host.agents.size).toBe(0);
  expect(store().messageQueue.paused).toMatchObject({
    [`w:c${round}`]: '已停止任务，队列已暂停',
  });
});

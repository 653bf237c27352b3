import { beforeEach, expect, test, vi } from 'vitest';
import { conversationKey } from '../../../shared/conversationKey';
import type {
  ConversationQueueCommand,
  QueuedMessage,
  ScheduledRun,
} from '../../../shared/records/messageQueue';
import { wasStoppedByAuthor } from '../../../shared/runFailure';

interface AgentAtWork {
  readonly reply: (content: string) => void;
  readonly stop: () => void;
}

/** A host that keeps the queue, with an agent that answers when the test says so. */
const host = vi.hoisted(() => ({
  messages: [] as QueuedMessage[],
  paused: {} as Record<string, string>,
  agents: new Map<string, AgentAtWork>(),
  conversations: [] as never[],
  /** What a rule of the author's has started, and what stands in the conversation's log. */
  scheduled: [] as ScheduledRun[],
  log: [] as { role: string; content: string }[],
  events: [] as object[],
  stopped: [] as string[],
  /** A disk that takes its time. */
  reading: Promise.resolve(),
  /** What the library answers, once it does. */
  library: Promise.resolve([]) as Promise<readonly object[]>,
  tell: (_event: object) => {},
  isDiskFull: false,
}));

vi.mock('../../bridge/bridge', () => {
  const setStatus = (id: string, status: QueuedMessage['status']) => {
    host.messages = host.messages.map((message) =>
      message.id === id ? { ...message, status } : message,
    );
  };
  const remove = (id: string) => {
    host.messages = host.messages.filter((message) => message.id !== id);
  };
  const operations = {
    async conversationQueueCommand(command: ConversationQueueCommand) {
      if (command.type === 'enqueue') {
        if (host.isDiskFull) throw new Error('磁盘空间不足。');
        const { input } = command;
        const message = { id: input.clientRunId, status: 'queued', input } as QueuedMessage;
        host.messages = command.insteadOf
          ? host.messages.map((other) => (other.id === command.insteadOf ? message : other))
          : [...host.messages, message];
      } else if (command.type === 'remove') remove(command.id);
      else if (command.type === 'hand-over') {
        const { id, expert } = command;
        host.messages = host.messages.map((message) =>
          message.id === id ? { ...message, input: { ...message.input, ...expert } } : message,
        );
      } else if (command.type === 'pause' || command.type === 'resume') {
        if (host.isDiskFull) throw new Error('磁盘空间不足。');
        const key = conversationKey(command.projectId, command.conversationId);
        if (command.type === 'pause') host.paused[key] = '已暂停';
        else delete host.paused[key];
      }
      const { messages, scheduled } = host;
      return { revision: 0, messages, paused: { ...host.paused }, scheduled };
    },
    async runQueuedMessage(id: string) {
      setStatus(id, 'running');
      const message = host.messages.find((candidate) => candidate.id === id);
      const { instruction = '', clientRunId: runId = '' } = message?.input ?? {};
      return new Promise((done, fail) => {
        host.agents.set(instruction, {
          reply(content) {
            host.agents.delete(instruction);
            remove(id);
            done({ id, title: '', content, runId });
          },
          stop() {
            host.agents.delete(instruction);
            setStatus(id, 'interrupted');
            fail(new Error(`RunCancelledError: Run cancelled: ${runId}`));
          },
        });
      });
    },
    async cancelAgentRun(runId: string) {
      host.stopped.push(runId);
      const message = host.messages.find(({ input }) => input.clientRunId === runId);
      // The agent's commands take a moment to end.
      setTimeout(() => host.agents.get(message?.input.instruction ?? '')?.stop(), 150);
    },
    onAgentRunEvent(listen: (event: object) => void) {
      host.tell = listen;
    },
    createConversation: async (projectId: string) => ({ id: crypto.randomUUID(), projectId }),
    readRunEvents: async () => host.events,
    searchLibraryBooks: () => host.library,
    listProjects: async () => [project],
    listConversations: async () => host.conversations,
    async readConversation() {
      const { log } = host;
      await host.reading;
      return log.map((message, id) => ({ id: `${id}`, ...message }));
    },
  };
  return {
    bridge: new Proxy(operations, {
      get: (known, name) => Reflect.get(known, name) ?? (async () => []),
    }),
  };
});

vi.stubGlobal('window', new EventTarget());
vi.stubGlobal('ResizeObserver', class {});
vi.stubGlobal('requestAnimationFrame', (action: () => void) => setTimeout(action));

const { useAuthStore } = await import('../authStore');
const { useConversationStore } = await import('../conversationStore');
const { useWorkspaceStore } = await import('../workspaceStore');
const { waitingQueueMessages } = await import('./messageQueue');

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
  host.messages = [];
  host.agents.clear();
  host.isDiskFull = false;
  host.log = [];
  useAuthStore.setState({ state: { status: 'signed-in', user: { id: 'u' } } as never });
  useWorkspaceStore.getState().setSelection('w', `c${round}`);
  host.conversations = [{ id: `c${round}`, projectId: 'w', title: '' } as never];
  useConversationStore.setState({
    projects: [project],
    projectConversations: { w: host.conversations },
    conversations: host.conversations,
  });
  store().updateMessageQueue({ type: 'list' });
});

test('messages of one conversation take turns, each once the reply before it stands', async () => {
  await say('第一条');
  const first = await agentFor('第一条');
  const endings = new Set<string | undefined>();
  const stopLooking = useConversationStore.subscribe(({ isAtRest, messages }) => {
    if (isAtRest) endings.add(messages.at(-1)?.content);
  });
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
  // After the first there is nothing to suggest: its author has said already how it goes on.
  expect([...endings]).toEqual(['二写好了。']);
  stopLooking();
});

test('a message on its way is gone from its composer, and comes back once where it is refused', async () => {
  const workspace = useWorkspaceStore.getState;
  const [begun, other] = [`c${round}`, `d${round}`];
  const cover = { kind: 'image', label: '封面', path: '/封面.png' } as const;
  const quote = { kind: 'selection', label: '别处', content: '灯' } as const;
  const leaveAndReturn = () => {
    workspace().setSelectedConversationId(other);
    workspace().setInstruction('别的话');
    workspace().clearExternalReferences();
    workspace().addExternalReferences([quote]);
    workspace().setSelectedConversationId(begun);
  };
  const inComposer = () => [workspace().instruction, workspace().externalReferences];

  let answer = (_isSignedIn: boolean) => {};
  const ensureSignedIn = () =>
    new Promise<boolean>((settle) => {
      answer = settle;
    });
  const { ensureSignedIn: asBefore } = useAuthStore.getState();
  useAuthStore.setState({ ensureSignedIn });
  workspace().setInstruction('写开头');
  workspace().addExternalReferences([cover]);
  const refused = store().handleSubmit();
  leaveAndReturn();
  expect(workspace().instruction).toBe('');
  workspace().setInstruction('，要短');
  workspace().setSelectedConversationId(other);
  answer(false);
  expect(await refused).toBe(false);
  expect(inComposer()).toEqual(['别的话', [quote]]);
  workspace().setSelectedConversationId(begun);
  expect(inComposer()).toEqual(['写开头，要短', [cover]]);

  const sent = store().handleSubmit();
  workspace().setSelectedConversationId(other);
  answer(true);
  expect(await sent).toBe(true);
  expect(host.messages[0]?.input).toMatchObject({
    conversationId: begun,
    instruction: '写开头，要短',
    references: [cover],
  });
  expect(inComposer()).toEqual(['别的话', [quote]]);
  workspace().setSelectedConversationId(begun);
  expect(inComposer()).toEqual(['', []]);
  useAuthStore.setState({ ensureSignedIn: asBefore });
  (await agentFor('写开头，要短')).reply('好。');
  await shown('好。');
});

test('while the library lets a first message wait, its author may begin another conversation', async () => {
  const workspace = useWorkspaceStore.getState;
  const begun = () => store().conversations.length;
  const before = begun();
  let answer = (_books: readonly object[]) => {};
  host.library = new Promise((settle) => {
    answer = settle;
  });
  workspace().openNewSheet();
  workspace().setInstruction('参考 @图书馆/北岭旧案');
  const sent = store().handleSubmit();
  await vi.waitFor(() => expect(begun()).toBe(before + 1));
  const first = workspace().selectedConversationId;
  workspace().openNewSheet();
  workspace().setInstruction('另一件事');
  await store().handleSubmit();
  expect(begun()).toBe(before + 2);
  (await agentFor('另一件事')).reply('好。');
  answer([]);
  expect(await sent).toBe(true);
  expect(host.messages.at(-1)?.input.conversationId).toBe(first);
  (await agentFor('参考 @图书馆/北岭旧案')).reply('好。');
});

test('a draft that had reached the queue when the host was killed is none any more', async () => {
  const { forgetDraftOf } = await import('./sentDraft');
  const workspace = useWorkspaceStore.getState;
  const instruction = '参考 @图书馆/长夜驿（骨架目录：https://a.cn，先读） 写开头';
  const input = { projectId: 'w', conversationId: `c${round}`, instruction } as never;
  for (const [draft, left] of [
    ['参考 @图书馆/长夜驿 写开头', ''],
    ['写别的', '写别的'],
  ] as const) {
    workspace().setInstruction(draft);
    forgetDraftOf({ input });
    expect(workspace().instruction).toBe(left);
  }
  workspace().setInstruction('');
});

test('what is sent while another message is on its way goes after it, word for word', async () => {
  const workspace = useWorkspaceStore.getState;
  let answer = (_books: readonly object[]) => {};
  host.library = new Promise((settle) => {
    answer = settle;
  });
  const sendNow = (text: string) => {
    workspace().setInstruction(text);
    return store().handleSubmit();
  };
  const sent = [sendNow('参考 @图书馆/长夜驿'), sendNow('第二条')];
  expect(workspace().instruction).toBe('');
  workspace().setInstruction('第三条写到一');
  answer([]);
  expect(await Promise.all(sent)).toEqual([true, true]);
  expect(host.messages.map(({ input }) => input.instruction)).toEqual([
    '参考 @图书馆/长夜驿',
    '第二条',
  ]);
  expect(workspace().instruction).toBe('第三条写到一');
  (await agentFor('参考 @图书馆/长夜驿')).reply('好。');
  (await agentFor('第二条')).reply('好。');

  host.isDiskFull = true;
  workspace().setInstruction('');
  expect(await Promise.all([sendNow('甲'), sendNow('乙')])).toEqual([false, false]);
  expect(workspace().instruction).toBe('甲\n乙');
  workspace().setInstruction('');
});

test('what a button says is no draft, and leaves the author’s own as it is', async () => {
  const workspace = useWorkspaceStore.getState;
  workspace().setInstruction('没写完');
  host.isDiskFull = true;
  expect(await say('/goal')).toBe(false);
  expect(workspace().instruction).toBe('没写完');
  workspace().setInstruction('');
});

test('a first message that is refused again and again begins one conversation', async () => {
  const workspace = useWorkspaceStore.getState;
  const before = store().conversations.length;
  workspace().setSelectedConversationId(null);
  workspace().setInstruction('雾很大。');
  host.isDiskFull = true;
  expect([await store().handleSubmit(), await store().handleSubmit()]).toEqual([false, false]);
  expect(workspace().instruction).toBe('雾很大。');
  expect(store().conversations).toHaveLength(before + 1);
  workspace().setInstruction('');
});

test('a message does not start while its author rewrites it', async () => {
  await say('第一条');
  const first = await agentFor('第一条');
  await say('第二条');
  const second = store().messageQueue.messages[1] as never;
  store().editQueuedMessage(second, '第二');
  first.reply('好。');
  await shown('好。');
  await vi.waitFor(() => expect(waiting()).toEqual(['第二条']));
  expect(host.agents.size).toBe(0);
  store().editQueuedMessage(second);
  await agentFor('第二条');
});

test('a message whose work is read later than the queue starts as soon as it is known', async () => {
  useConversationStore.setState({ projects: [] });
  const input = { projectId: 'w', conversationId: `c${round}`, instruction: '写' };
  const sent = { ...input, clientRunId: 'r', skillNames: [], references: [] };
  host.messages = [{ id: 'r', status: 'queued', input: sent } as never];
  await store().updateMessageQueue({ type: 'list' });
  expect(host.agents.size).toBe(0);
  await store().refreshProjects();
  (await agentFor('写')).reply('好。');
  await shown('好。');
});

test('a message whose expert was deleted goes to the one that its author has chosen since', async () => {
  const place = { projectId: 'w', conversationId: `c${round}`, instruction: '挑毛病' };
  const gone = { localExpertId: 'local-expert-1', expertName: '冷面编辑' };
  const input = { ...place, ...gone, clientRunId: 'r', skillNames: [], references: [] };
  host.messages = [{ id: 'r', status: 'queued', input } as never];
  const editor = { id: 'editor', name: '责任编辑', enabled: true, skillNames: ['a'] };
  useConversationStore.setState({ experts: [editor as never] });
  useWorkspaceStore.getState().setConversationMode('editor');
  await store().updateMessageQueue({ type: 'list' });
  (await agentFor('挑毛病')).reply('太快。');
  await shown('太快。');
  expect(store().messages.at(-1)?.expertName).toBe('责任编辑');
  useConversationStore.setState({ experts: [] });
});

test('a stop on a full disk is a stop, and nothing is said to have failed', async () => {
  await say('慢慢写');
  await agentFor('慢慢写');
  host.isDiskFull = true;
  const refreshes = () => useWorkspaceStore.getState().fileTreeRefreshToken;
  const before = refreshes();
  store().cancelGeneration();
  await vi.waitFor(() => expect(host.messages[0]?.status).toBe('interrupted'));
  expect(lastMessage()?.content).toBe('已结束本次对话。');
  expect(store().dialogRequest).toBeNull();
  // What it has written by then shows everywhere.
  await vi.waitFor(() => expect(refreshes()).toBeGreaterThan(before));
});

test('whoever writes on after a stop is answered, and the stopped message makes way', async () => {
  await say('慢慢写');
  await agentFor('慢慢写');
  store().cancelGeneration();
  expect(lastMessage()?.content).toBe('已结束本次对话。');
  expect(wasStoppedByAuthor(lastMessage()?.events)).toBe(true);
  await say('快些写');
  (await agentFor('快些写')).reply('好。');
  await shown('好。');
  await vi.waitFor(() => expect(waiting()).toEqual([]));
});

test('messages that waited behind a stopped one go on in order when their author says so', async () => {
  await say('慢慢写');
  await agentFor('慢慢写');
  await say('第二条');
  store().cancelGeneration();
  await say('第三条');
  expect(waiting()).toEqual(['慢慢写', '第二条', '第三条']);
  expect(store().messageQueue.paused).toMatchObject({
    [`w:c${round}`]: '已停止任务，队列已暂停',
  });
  await vi.waitFor(() => expect(host.messages[0]?.status).toBe('interrupted'));
  expect(host.agents.size).toBe(0);
  await store().skipInterruptedMessage('w', `c${round}`);
  (await agentFor('第二条')).reply('二。');
  (await agentFor('第三条')).reply('三。');
  await shown('三。');
});

test.each(['/goal', '继续'])(
  '%s takes the place of what was broken off, before all that wait',
  async (word) => {
    await say('慢慢写');
    await agentFor('慢慢写');
    await say('第二条');
    store().cancelGeneration();
    await say(word);
    (await agentFor(word)).reply('写完了。');
    (await agentFor('第二条')).reply('二。');
    await shown('二。');
    await vi.waitFor(() => expect(waiting()).toEqual([]));
  },
);

/** Runs that this page has not begun. */
const elsewhere = {
  rule: (run?: ScheduledRun) => {
    host.scheduled = run ? [run] : [];
  },
  'page that has died': (run?: ScheduledRun) => {
    const input = { ...run, clientRunId: run?.runId, instruction: '写今天的一章' };
    const others = host.messages.filter(({ id }) => id !== 'earlier');
    const earlier = { id: 'earlier', status: 'running', input } as never;
    host.messages = run ? [earlier, ...others] : others;
  },
};

test.each(Object.entries(elsewhere))(
  'the run of a %s shows in its conversation, and the next message waits until its reply stands',
  async (_who, setAtWork) => {
    const place = { projectId: 'w', conversationId: `c${round}` };
    const [first, second] = [crypto.randomUUID(), crypto.randomUUID()];
    const refresh = () => store().updateMessageQueue({ type: 'list' });
    const asked = { role: 'user', content: '写今天的一章', runId: first };
    host.log = [asked];
    setAtWork({ ...place, runId: first });
    await refresh();
    await vi.waitFor(() =>
      expect(store().messages).toMatchObject([asked, { presentationPhase: 'processing' }]),
    );
    await say('再查一遍');
    expect(host.agents.size).toBe(0);

    host.log = [asked, { role: 'assistant', content: '今天的一章写好了。' }];
    setAtWork();
    await refresh();
    (await agentFor('再查一遍')).reply('查过了。');
    await shown('查过了。');
    expect(store().messages.map(({ content }) => content)).toEqual([
      '写今天的一章',
      '今天的一章写好了。',
      '再查一遍',
      '查过了。',
    ]);

    setAtWork({ ...place, runId: second });
    await refresh();
    await vi.waitFor(() =>
      expect(lastMessage()).toMatchObject({ presentationPhase: 'processing' }),
    );
    store().cancelGeneration();
    expect(host.stopped.at(-1)).toBe(second);
    setAtWork();
    await refresh();
  },
);

test('a message that has just missed the start of a rule waits in sight', async () => {
  const conversationId = `c${round}`;
  host.scheduled = [{ projectId: 'w', conversationId, runId: 'rule' }];
  await say('再查一遍');
  const { messageQueue, directMessageRunIds } = store();
  expect(waitingQueueMessages(messageQueue, directMessageRunIds, 'w', conversationId)).toHaveLength(
    1,
  );
  host.scheduled = [];
  await store().updateMessageQueue({ type: 'list' });
  (await agentFor('再查一遍')).reply('查过了。');
  await shown('查过了。');
});

test('a rule’s reply stands above a message that was sent in the very moment it was due', async () => {
  const refresh = () => store().updateMessageQueue({ type: 'list' });
  await say('再查一遍');
  const agent = await agentFor('再查一遍');
  host.scheduled = [{ projectId: 'w', conversationId: `c${round}`, runId: 'rule' }];
  await refresh();
  host.log = [{ role: 'assistant', content: '今天的一章写好了。' }];
  host.scheduled = [];
  await refresh();
  await vi.waitFor(() => expect(store().messages).toHaveLength(3));
  agent.reply('查过了。');
  await shown('查过了。');
  expect(store().messages.map(({ content }) => content)).toEqual([
    '今天的一章写好了。',
    '再查一遍',
    '查过了。',
  ]);
});

test('a rule’s run that is over before its conversation was read leaves nothing at work', async () => {
  const refresh = () => store().updateMessageQueue({ type: 'list' });
  host.reading = new Promise((read) => setTimeout(read, 100));
  host.scheduled = [{ projectId: 'w', conversationId: 'elsewhere', runId: 'short' }];
  await refresh();
  host.scheduled = [];
  await refresh();
  await host.reading;
  await new Promise((settled) => setTimeout(settled));
  expect(store().runningRunTokens).not.toHaveProperty('w:elsewhere');
});

test('an open chapter that a rule’s run has moved stays open', async () => {
  const refresh = () => store().updateMessageQueue({ type: 'list' });
  const file = { path: '一.md', content: '雾从河心慢慢地起来。' };
  useWorkspaceStore.getState().addRightPanelFileTab();
  useWorkspaceStore.getState().setSelectedFile(file);
  host.scheduled = [{ projectId: 'w', conversationId: `c${round}`, runId: 'rule' }];
  await refresh();
  const changes = [
    { action: 'create', path: '二.md', nextContent: file.content },
    { action: 'delete', path: file.path, previousContent: file.content },
  ];
  host.events = [{ type: 'file-change', changes }];
  host.scheduled = [];
  await refresh();
  await vi.waitFor(() => expect(useWorkspaceStore.getState().selectedFile?.path).toBe('二.md'));
  host.events = [];
});

test('what a killed run has written is told also where its conversation was read too early', async () => {
  store().initialize();
  const place = { projectId: 'w', conversationId: 'killed' };
  const asked = { role: 'user', content: '写第五章', runId: 'killed' };
  const told = {
    role: 'assistant',
    content: '本轮已写入：第五章.md',
    runId: 'killed',
    failure: {},
  };
  host.log = [asked];
  host.reading = new Promise((read) => setTimeout(read, 100));
  useWorkspaceStore.getState().setSelection('w', place.conversationId);
  host.log = [asked, told];
  const input = { ...place, clientRunId: 'killed', instruction: asked.content };
  host.messages = [{ id: 'killed', status: 'interrupted', input } as never];
  await store().updateMessageQueue({ type: 'list' });
  await vi.waitFor(() => expect(store().messages).toMatchObject([asked, told]));
});

test('the reply that ends a goal stands there once, however early it is stored', async () => {
  store().initialize();
  await say('写完两章');
  const agent = await agentFor('写完两章');
  const runId = store().runningRunTokens[`w:c${round}`];
  const replies = [{ content: '一写好了。' }, { content: '二写好了。', events: [] }];
  host.log = replies.map((reply) => ({ role: 'assistant', runId, ...reply }));
  host.tell({ runId, event: { type: 'tool', name: 'goal.round', at: '' } });
  const contents = () => store().messages.map(({ content }) => content);
  await vi.waitFor(() => expect(contents()).toContain('一写好了。'));
  agent.reply('二写好了。');
  await shown('二写好了。');
  expect(contents()).toEqual(['写完两章', '一写好了。', '二写好了。']);
});

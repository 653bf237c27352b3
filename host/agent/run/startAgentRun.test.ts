import { randomUUID } from 'node:crypto';
import { appendFile, mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import sharp from 'sharp';
import {
  afterEach,
  beforeAll,
  beforeEach,
  describe,
  expect,
  onTestFinished,
  test,
  vi,
} from 'vitest';
import type { ProjectRecord } from '../../../shared/records/project';
import { createDesktopAiAccess } from '../../auth/authService';
import { desktop } from '../../desktop/port';
import { resolveModelGatewayConfig } from '../../modelGateway/modelGatewayService';
import { readConversations } from '../../projects/conversationIndex';
import {
  appendConversationMessage,
  createConversation,
  listConversations,
  readConversation,
} from '../../projects/conversations';
import { draftHandlers } from '../../projects/drafts';
import { listStateEntries } from '../../projects/facts/runLedger';
import { createProject, ensureBookDeconProject } from '../../projects/newProject';
import { projectArtifactPath, runDir } from '../../projects/runRecords';
import { localAiBridge } from '../../relay/localAiBridge';
import { readProjectFile, writeProjectFile } from '../../workspace/projectFiles';
import { revertProjectFileChanges } from '../../workspace/revertChanges';
import { activeAgentRuns, cancelAgentRun, handleDesktopAuthStateChange } from '../activeRuns';
import { saveThread } from '../codex/codexHome';
import { type CodexTurnInput, executeCodex } from '../codex/executeCodex';
import { findActiveGoal, updateGoal } from '../goals/goalRecord';
import { goalHandlers, openGoal } from '../goals/goalService';
import type { AgentRun } from './agentRun';
import { askPatiently } from './agentTurn';
import { type RunStartOptions, startAgentRun } from './startAgentRun';

const BUSY = 'unexpected status 503 Service Unavailable: restarting';
const SILENCE = '语言模型什么也没有回答。请再发一次，或换一个模型再试。';

const grant = {
  authMode: 'run-token',
  baseUrl: 'http://127.0.0.1:1/v1',
  token: 'local',
  model: 'm',
  modelConfig: { input: ['text'], contextTokens: 1000 },
} as unknown as Awaited<ReturnType<typeof createDesktopAiAccess>>;

vi.mock('../../appConfig', () => ({ getAppConfig: async () => ({ values: {} }) }));
vi.mock('../../auth/authService', () => ({
  getDesktopAuthState: async () => ({ status: 'signed-in', user: { id: 'u' } }),
  createDesktopAiAccess: vi.fn(async () => grant),
}));
vi.mock('../../modelGateway/modelGatewayService', () => ({
  resolveModelGatewayConfig: vi.fn(async () => ({ mode: 'managed' })),
}));
vi.mock('../codex/executeCodex');
// Nobody waits long for a service here.
vi.mock('node:timers/promises', async (load) => {
  const real = await load<typeof import('node:timers/promises')>();
  const pause: typeof real.setTimeout = (ms = 0, ...rest) =>
    real.setTimeout(ms < 15_000 ? ms : 0, ...rest);
  return { ...real, setTimeout: vi.fn(pause) };
});

/** What the agent does in the next turns. */
type Work = (turn: CodexTurnInput) => Promise<string>;
let work: Work;

let project: ProjectRecord;
let conversationId: string;
beforeAll(async () => {
  project = await createProject({ name: '雾渡' });
});
beforeEach(async () => {
  conversationId = (await createConversation(project.id, {})).id;
  work = async () => '好了。';
  vi.mocked(sleep).mockClear();
  vi.mocked(executeCodex)
    .mockReset()
    .mockImplementation(async (turn) => ({
      content: await work(turn),
      threadId: 't',
    }));
});

const write = async (path: string, text: string) => {
  await mkdir(dirname(join(project.folderPath, path)), { recursive: true });
  await writeFile(join(project.folderPath, path), text);
};
const commandItem = (command: string, output = '') =>
  ({
    id: randomUUID(),
    type: 'command_execution',
    command,
    aggregated_output: output,
    exit_code: 0,
    status: 'completed',
  }) as const;
/** The agent does it by a command. */
const writeByCommand = async ({ onEvent }: CodexTurnInput, path: string, text: string) => {
  const item = commandItem('python3 write.py');
  await onEvent({ type: 'item.started', item });
  await write(path, text);
  await onEvent({ type: 'item.completed', item });
};
const say = (turn: CodexTurnInput, text: string) =>
  turn.onEvent({ type: 'item.completed', item: { id: 'item_0', type: 'agent_message', text } });

/** The agent program has a thread to go on with. */
async function keepThread(home: string, session = ''): Promise<void> {
  await mkdir(join(home, 'sessions'), { recursive: true });
  await writeFile(join(home, 'sessions', 'rollout-t.jsonl'), session);
  await saveThread(home, 't');
}

const start = (
  instruction: string,
  clientRunId: string = randomUUID(),
  change: object = {},
  options: RunStartOptions = {},
) => {
  const expertName = '短剧编剧';
  const message = { projectId: project.id, conversationId, clientRunId, instruction, expertName };
  return startAgentRun({ ...message, ...change }, undefined, options);
};

const read = async (runId: string, name: string) =>
  readFile(join(runDir(project, runId), name), 'utf8');
const lastMessage = async () => (await readConversation(project.id, conversationId)).at(-1);
// However a run ends, and in each round of a goal.
afterEach(async () => {
  const messages = await readConversation(project.id, conversationId);
  const replies = messages.filter(({ role, runId }) => role === 'assistant' && runId);
  expect(replies.filter(({ expertName }) => expertName !== '短剧编剧')).toEqual([]);
});
/** Ends when the agent is told to stop. */
const untilStopped = ({ signal }: CodexTurnInput) =>
  new Promise<never>((_, fail) => {
    if (signal.aborted) fail(signal.reason);
    signal.addEventListener('abort', () => fail(signal.reason));
  });

test.each([undefined, new Error('坏了')])(
  'the machine stays awake until a run ends with %s',
  async (failure) => {
    const awake = new Set<number>();
    const powerSaveBlocker = {
      start: () => awake.add(7) && 7,
      stop: (id: number) => awake.delete(id),
    };
    Object.assign(desktop, { powerSaveBlocker });
    let atWork = 0;
    work = async () => {
      atWork = awake.size;
      if (failure) throw failure;
      return '好了。';
    };
    await start('写').catch(() => {});
    expect([atWork, awake.size]).toEqual([1, 0]);
  },
);

describe('a run that ends well', () => {
  test('leaves its records, its reply and its changed files', async () => {
    work = async (turn) => {
      await say(turn, '写好了。');
      await writeByCommand(turn, '正文/第1章.md', '雾很大。');
      return '写好了。\n\n```inkloom-project-site\n{"profile":{"genre":"玄幻"}}\n```';
    };
    const artifact = await start('写第一章的开头');
    const { runId = '' } = artifact;
    const events = (await read(runId, 'events.jsonl'))
      .trim()
      .split('\n')
      .map((line) => JSON.parse(line));
    expect(events.map(({ type }) => type)).toEqual([
      'accepted',
      'tool',
      'model-trace',
      'tool',
      'model-trace',
      'tool',
      'model-trace',
      'generate',
      'file-change',
      'completed',
    ]);
    expect(artifact).toMatchObject({ content: '写好了。', kind: 'assistant-response', events });
    expect(JSON.parse(await readFile(projectArtifactPath(project, artifact.id), 'utf8'))).toEqual(
      JSON.parse(JSON.stringify(artifact)),
    );
    expect(JSON.parse(await read(runId, 'input.json'))).toMatchObject({
      input: { instruction: '写第一章的开头', runMessage: { messageSource: 'manual' } },
      prompt: expect.stringContaining('User instruction:\n写第一章的开头'),
    });
    expect(await read(runId, 'response.md')).toBe('写好了。');
    expect(JSON.parse(await read(runId, 'summary.json'))).toMatchObject({
      failed: false,
      changedFiles: 1,
      wordsDelta: 4,
    });
    expect(await readConversation(project.id, conversationId)).toMatchObject([
      { role: 'user', content: '写第一章的开头', runId },
      { role: 'assistant', content: '写好了。', runId, events },
    ]);
    const [conversation] = await listConversations(project.id);
    expect(conversation?.title).toBe('第一章的开头');
    expect(activeAgentRuns.size).toBe(0);
  });

  test('gives a skill that is to be written its folder, whoever answers and however it is asked for', async () => {
    work = async ({ prompt: [text] }) => (text?.type === 'text' ? text.text : '');
    const scope = { allowedSkillNames: ['kel-drama-script'] };
    const asked = { ...scope, skillNames: ['创建技能'] };
    expect((await start('写', undefined, scope)).content).not.toContain('技能草稿目录');
    const { content } = await start('/创建技能 写台词', undefined, asked);
    expect(content).toContain('本轮技能草稿目录：');
    expect(content.match(/^# 创建技能$/gm)).toHaveLength(1);
    expect((await start('短一点', undefined, scope)).content).toContain('本轮技能草稿目录：');
  });

  test('tells an agent that starts afresh what was said before', async () => {
    const prompts: string[] = [];
    work = async ({ prompt: [text] }) => {
      prompts.push(text?.type === 'text' ? text.text : '');
      return '在。';
    };
    await start('你好');
    await start('再说一次');
    expect(prompts[1]).toContain('User: 你好\nAssistant: 在。\n---');
  });

  test('tells an agent that goes on what its thread lacks, and nothing else', async () => {
    const prompts: string[] = [];
    const answerWith = (answer: Work) => async (turn: CodexTurnInput) => {
      const [text] = turn.prompt;
      prompts.push(text?.type === 'text' ? text.text : '');
      await keepThread(turn.home);
      return answer(turn);
    };
    work = answerWith(async () => '在。');
    await start('你好');
    await start('在吗');
    work = answerWith(async (turn) => {
      await say(turn, `第一个：雾。${'长'.repeat(20_000)}第二个：`);
      throw new Error('fetch failed');
    });
    await expect(start('给我三个点子')).rejects.toThrow();
    const ended = { role: 'assistant', content: '目标已终止。' } as const;
    await appendConversationMessage(project, conversationId, ended);
    work = answerWith(async () => '好。');
    await start('要第一个');
    await start('再来');
    const histories = prompts.map((prompt) => prompt.split('## Conversation history')[1] ?? '');
    expect(histories.map(Boolean)).toEqual([false, false, false, true, false]);
    expect(histories[3]).toContain('User: 给我三个点子\nAssistant: ');
    expect(histories[3]).toMatch(
      /第一个：雾。长+\n...\(truncated\)\n长+第二个：\nAssistant: 目标已终止。\n---/,
    );
    expect(histories[3]).not.toContain('你好');
  });

  test('tells an agent that goes on which of its texts are others now', async () => {
    const prompts: string[] = [];
    const texts = ['雾很大。', '雾散了。'];
    work = async (turn) => {
      const [text] = turn.prompt;
      prompts.push(text?.type === 'text' ? text.text : '');
      await keepThread(turn.home);
      const next = texts.shift();
      if (next) await writeByCommand(turn, '正文/第7章.md', next);
      return '好了。';
    };
    await start('写第七章');
    await start('改一改');
    await write('正文/第7章.md', '雾散了。他想起父亲。');
    await start('整章重写');
    const told = prompts.map(
      (prompt) => /^## Files that others .*\n.*\n- (.*)$/m.exec(prompt)?.[1],
    );
    expect(told).toEqual([
      undefined,
      undefined,
      expect.stringMatching(/^正文\/第7章\.md \(\d{4}-\d\d-\d\d \d\d:\d\d:\d\d\)$/),
    ]);

    // What is gone stands there however much else is new.
    await rm(join(project.folderPath, '正文/第7章.md'));
    for (let chapter = 10; chapter < 22; chapter++) await write(`正文/第${chapter}章.md`, '雾。');
    await start('接着写');
    expect(prompts.at(-1)).toContain('- 正文/第7章.md (moved or deleted)\n- 2 others: look first');
  });

  test('has an agent put right what it has told of a change that was taken back', async () => {
    let prompt = '';
    work = async (turn) => {
      const [text] = turn.prompt;
      prompt = text?.type === 'text' ? text.text : '';
      await keepThread(turn.home);
      return '好了。';
    };
    const [answer, path] = [work, '人物库/小豆.md'];
    await write(path, '女儿。');
    work = async (turn) => {
      await writeByCommand(turn, path, '主角，女儿。');
      return answer(turn);
    };
    await start('主角换成小豆');
    work = answer;
    const messages = await readConversation(project.id, conversationId);
    const changes = messages
      .flatMap(({ events = [] }) => events)
      .flatMap((event) => (event.type === 'file-change' ? event.changes : []));
    expect(await revertProjectFileChanges(project.id, changes)).toMatchObject({ reverted: [path] });
    await start('写第六章');
    expect(prompt).toMatch(/taken back, .* archive .*\n- 人物库\/小豆\.md \(.*taken back\)/);
    // Once is enough: it would look through the archive again with each message.
    await start('写第七章');
    expect(prompt).toMatch(/taken back, .* hero\.\n- 人物库\/小豆\.md/);
  });

  test('tells an agent that only hears what was said which texts are no longer so', async () => {
    const told: (string | undefined)[] = [];
    const texts = ['下着雨。', '下着雪。', '下着雨。他冷。'];
    work = async (turn) => {
      const [text] = turn.prompt;
      const prompt = text?.type === 'text' ? text.text : '';
      told.push(/^## Files that others .*\n.*\n((?:- .*\n)*)/m.exec(prompt)?.[1]);
      const next = texts.shift();
      if (next) await writeByCommand(turn, '正文/第7章.md', next);
      return '好了。';
    };
    await write('正文/第6章.md', '天晴。');
    await start('写第七章');
    await start('雨改成雪');
    await write('正文/第7章.md', '下着雨。');
    await start('结尾加一句');
    // Its reply of before is still not true.
    await start('顺一顺');
    const isTold = expect.stringMatching(/^- 正文\/第7章\.md .*\n$/);
    expect(told).toEqual([undefined, undefined, isTold, isTold]);
  });

  const fog = '雾从河心起来。\n\n船来了。\n\n灯灭了。';
  const bridge = '\n\n桥断了。天黑了。';
  test.each<[string, string, string, boolean, string?, string?]>([
    ['writes the chapter from memory', '改改结尾', fog.replace('灭', '还亮着'), true],
    ['does so after it has gone on', '换个写法', `${fog}\n\n桥断了。`, true, '\n\n天亮了。'],
    [
      'does so once they have corrected its own',
      '改改结尾',
      fog.replace('灭', '还亮着') + bridge,
      true,
      bridge,
      '天黑了。',
    ],
    ['takes it out of what stands there', '删掉我加的那句', "sed -i 's/她.*头。//'", false],
    ['writes the chapter without it', '删掉「她没有回头」', fog, false],
    ['moves the chapter', '换个名字', '', false],
    ['writes another chapter', '整章重写', '雾里有人。\n\n桥断了。\n\n天亮。', false],
  ])(
    'puts back what its author had added where an agent that %s, asked 「%s」, has missed it',
    async (_how, request, cmd, isMissed, more = '', wrong = '错字') => {
      const path = `正文/${cmd.length}.md`;
      const listen = vi.spyOn(localAiBridge, 'setReasoningListener');
      const call = (input: string) => ({
        name: 'exec_command',
        input: JSON.stringify({ cmd: input }),
      });
      let step = async (_turn: CodexTurnInput) => {
        const read = { ...call(`cat ${path}`), answer: fog, isRefused: false };
        await listen.mock.lastCall?.[1].onAnswered?.(read);
      };
      work = async (turn) => {
        await keepThread(turn.home);
        await step(turn);
        return '好了。';
      };
      const own = fog.replace('船来了。', '船来了。她没有回头。') + more;
      await write(path, fog);
      await start('看看这一章');
      await write(path, own.replace(more, ''));
      step = (turn) => writeByCommand(turn, path, own);
      if (more) await start('再写一段');
      if (own.includes(wrong)) await write(path, own.replace(wrong, ''));
      step = async (turn) => {
        await listen.mock.lastCall?.[1].onCalls?.([call(cmd)]);
        if (cmd) await writeByCommand(turn, path, cmd.startsWith('雾') ? cmd : fog);
        else await rm(join(project.folderPath, path));
        await listen.mock.lastCall?.[1].onAsked?.();
      };
      await start(request);
      const found = readProjectFile(project.id, path);
      const has = async (words: string) => (await found).content.includes(words);
      if (cmd) expect([await has('她没有回头。'), await has(wrong)]).toEqual([isMissed, false]);
      else await expect(found).rejects.toThrow('找不到文件');
      expect(await draftHandlers.readDrafts(project.id, 'saved')).toEqual([]);
    },
  );

  test('tells of a text that it has changed without knowing it, until it reads it', async () => {
    const told: (string | undefined)[] = [];
    let step = async (_turn: CodexTurnInput) => {};
    work = async (turn) => {
      const [text] = turn.prompt;
      const prompt = text?.type === 'text' ? text.text : '';
      told.push(/^## Files that others .*\n.*\n- (\S+)/m.exec(prompt)?.[1]);
      await keepThread(turn.home);
      await step(turn);
      return '好了。';
    };
    const path = '正文/第7章.md';
    step = (turn) => writeByCommand(turn, path, '周砚没说话。');
    await start('写第七章');
    await write(path, '周砚没说话。她认得这只表。');
    step = (turn) => writeByCommand(turn, path, '周雁没说话。她认得这只表。');
    await start('周砚改叫周雁');
    step = async () => {};
    await start('第八章写什么好');
    const listen = vi.spyOn(localAiBridge, 'setReasoningListener');
    const show = async (answer: string, cmd = `cat ${path}`) => {
      const call = { name: 'exec_command', input: JSON.stringify({ cmd }), isRefused: false };
      await listen.mock.lastCall?.[1].onAsked?.();
      await listen.mock.lastCall?.[1].onAnswered?.({ ...call, answer });
    };
    const read = async () => show(await readFile(join(project.folderPath, path), 'utf8'));
    // Of a long answer a model sees only the two ends.
    step = () => show('周雁没…12 tokens truncated…这只表。');
    await start('第七章怎么样');
    step = read;
    await start('第七章整章重写');
    step = async () => {};
    await start('再来');
    expect(told.splice(0)).toEqual([undefined, path, path, path, path, undefined]);

    await write(path, '周雁没说话。她认得这只表，也认得这双手。');
    step = async (turn) => {
      // By whatever command.
      await show(await readFile(join(project.folderPath, path), 'utf8'), 'cat 正文/*.md');
      await writeByCommand(turn, path, '周燕没说话。她认得这只表。');
    };
    await start('周雁改叫周燕');
    await start('好');
    expect(told.splice(0)).toEqual([path, undefined]);

    // What it has put in the place of all that stood there, it knows.
    await write(path, '雨停了。');
    step = async ({ onEvent }) => {
      await write(path, '周燕没说话。雨停了。');
      const changes = [{ path: join(project.folderPath, path), kind: 'add' as const }];
      const item = { id: 'item_2', type: 'file_change', changes, status: 'completed' } as const;
      await onEvent({ type: 'item.completed', item });
    };
    await start('重写');
    step = async () => {};
    await start('好');
    expect(told.splice(0)).toEqual([path, undefined]);

    // The author corrects it in another program before the agent has ended, or before its next step.
    const correct = async () =>
      write(path, `${await readFile(join(project.folderPath, path), 'utf8')}雨。`);
    step = async (turn) => {
      await read();
      await correct();
      await listen.mock.lastCall?.[1].onCalls?.([{}]);
      await writeByCommand(turn, path, '周燕没说话。雨。');
    };
    await start('短一点');
    step = async (turn) => {
      await read();
      await writeByCommand(turn, path, '周燕不说话。');
      await sleep(20);
      await correct();
    };
    await start('再短一点');
    step = read;
    await start('好');
    expect(told.splice(0)).toEqual([undefined, path, path]);

    // The author's own chapter may have been read as well, by whatever command.
    await write('正文/第8章.md', '船来了。');
    await start('接着第八章写');
    expect(told).toEqual(['正文/第8章.md']);
  });

  test('a chapter that its author wrote in another program is found again under that of the agent', async () => {
    const listen = vi.spyOn(localAiBridge, 'setReasoningListener');
    const path = '正文/第9章.md';
    work = async (turn) => {
      await listen.mock.lastCall?.[1].onAsked?.();
      // While the model still writes.
      await write(path, '我自己写的第九章。');
      await listen.mock.lastCall?.[1].onCalls?.([{}]);
      await writeByCommand(turn, path, '第九章，雾。');
      return '写好了。';
    };
    const { events } = await start('写第九章');
    const [change] = events?.findLast((event) => event.type === 'file-change')?.changes ?? [];
    expect(change).toMatchObject({ action: 'modify', path, previousContent: '我自己写的第九章。' });
  });

  test('an agent whose thread was shortened to a summary is told the conversation', async () => {
    const prompts: string[] = [];
    let session = '{"type":"message","role":"user"}\n';
    work = async ({ home, prompt: [text] }) => {
      prompts.push(text?.type === 'text' ? text.text : '');
      await keepThread(home, session);
      return '记住了。';
    };
    await start('结尾不要用对话收');
    session += '{"type":"compacted"}\n';
    await start('写第七章');
    await start('再写一章');
    const isTold = prompts.map((prompt) => prompt.includes('User: 结尾不要用对话收'));
    expect(isTold).toEqual([false, false, true]);
  });

  test('an agent that cannot read its thread any more starts afresh', async () => {
    work = async ({ home }) => {
      await keepThread(home);
      return '在。';
    };
    await start('你好');
    work = async ({ threadId, prompt: [text] }) => {
      if (threadId) throw new Error('Codex exited with 1: Error: thread/resume failed: empty');
      return text?.type === 'text' && text.text.includes('Assistant: 在。') ? '记得。' : '';
    };
    expect((await start('记得吗')).content).toBe('记得。');

    // Half of the work is done: from the beginning it would be done twice.
    work = async (turn) => {
      if (!turn.threadId) return '又写了一遍。';
      await say(turn, '写了一半。');
      throw new Error("This model's maximum context length is 65536 tokens.");
    };
    await expect(start('写完')).rejects.toThrow('maximum context length');
  });

  describe('after a message that the service refused', () => {
    let refuses: (words: string) => boolean;
    beforeEach(() => {
      refuses = (words) => words.includes('血祭');
      // As the agent program does, it sends all of its thread with each message.
      work = async ({ home, threadId = randomUUID(), prompt: [text], onEvent }) => {
        const session = join(home, 'sessions', `rollout-${threadId}.jsonl`);
        await mkdir(dirname(session), { recursive: true });
        await appendFile(session, text?.type === 'text' ? `${text.text}\n` : '');
        await onEvent({ type: 'thread.started', thread_id: threadId });
        const words = await readFile(session, 'utf8');
        if (refuses(words)) throw new Error('unexpected status 400 Bad Request: data_inspection');
        return `${threadId} ${words.includes('雾渡的开头')}`;
      };
    });

    test('the next one is answered, by an agent that knows what was said before', async () => {
      const { content: before } = await start('写雾渡的开头');
      await expect(start('写一段魔教血祭的场面')).rejects.toThrow('400');
      expect((await start('写渡口')).content).toBe(before);
      expect((await start('再写')).content).toBe(before);
    });

    test('also where it was the first, or the refused words stand in a reply', async () => {
      await expect(start('写血祭')).rejects.toThrow('400');
      const { content: before } = await start('写雾渡的开头');
      const { home = '' } = vi.mocked(executeCodex).mock.lastCall?.[0] ?? {};
      const [threadId] = before.split(' ');
      await appendFile(join(home, 'sessions', `rollout-${threadId}.jsonl`), '血祭');
      expect((await start('写渡口')).content).toMatch(/ true$/);
    });

    test('nothing is forgotten for a bill that was not paid', async () => {
      const { content: before } = await start('写雾渡的开头');
      refuses = () => true;
      await expect(start('写渡口')).rejects.toThrow('400');
      refuses = () => false;
      expect((await start('写渡口')).content).toBe(before);
    });
  });

  test('a model of the author’s own gets no pictures, nor those of earlier messages', async () => {
    const own = { baseUrl: 'http://127.0.0.1:1/v1', model: 'own', apiKey: 'k' };
    vi.mocked(resolveModelGatewayConfig).mockResolvedValueOnce({ mode: 'custom', ...own });
    const modelConfig = { ...grant.modelConfig, input: ['text', 'image'] as const };
    vi.mocked(createDesktopAiAccess).mockResolvedValueOnce({ ...grant, modelConfig });
    work = async (turn) => `${turn.model}: ${turn.modelConfig?.input}`;
    expect((await start('写')).content).toBe('own: text');
  });

  test('a conversation that is gone gives way to another one, and says so', async () => {
    const { events } = await start('写', undefined, { conversationId: randomUUID() });
    expect(events?.[0]).toMatchObject({
      type: 'warning',
      message: expect.stringContaining('已回退到'),
    });
  });

  test('a helper that the reply asks for answers the agent, which then finishes its reply', async () => {
    const prompts: string[] = [];
    work = async ({ prompt: [text], home }) => {
      prompts.push(text?.type === 'text' ? text.text : '');
      await mkdir(home, { recursive: true });
      const ask = '\n```quenda-subagent-request\n{"title":"查错字","instruction":"看第一章"}\n```';
      return (
        ['初稿写好了。', '有一个错字。', '改好了。'][prompts.length - 1] +
        (prompts.length === 1 ? ask : '')
      );
    };
    const { content, events, runId = '' } = await start('写第一章');
    expect(content).toBe('改好了。');
    expect(prompts[1]).toContain('你是一个在隐藏支线会话中运行的独立子 Agent。');
    expect(prompts[1]).not.toContain('quenda-project-site');
    expect(prompts[2]).toMatch(/### 子 Agent 1: 查错字\nResult JSON: .*\n有一个错字。/);
    const steps = events?.flatMap((event) => (event.type === 'tool' ? event.name : []));
    expect(steps).toEqual(expect.arrayContaining(['host-subagent', 'host-subagent.resume']));
    const { runs } = await listStateEntries(project.id);
    expect(runs.some(({ name }) => name === runId)).toBe(true);
    const branch = await readConversations(project.id);
    const hidden = branch.filter(({ parentRunId }) => parentRunId === runId);
    expect(hidden).toMatchObject([{ title: '查错字', visibility: 'hidden' }]);
    expect(runs.some(({ name }) => name === hidden[0]?.lastRunId)).toBe(false);
  });

  test('shows the agent a picture once, however many turns follow', async () => {
    const create = { width: 8, height: 8, channels: 3 as const, background: 'red' };
    await sharp({ create }).png().toFile(join(project.folderPath, '她.png'));
    const modelConfig = { ...grant.modelConfig, input: ['text', 'image'] as const };
    vi.mocked(createDesktopAiAccess).mockResolvedValue({ ...grant, modelConfig });
    const shown: number[] = [];
    work = async ({ prompt, home }) => {
      await keepThread(home);
      shown.push(prompt.filter(({ type }) => type === 'local_image').length);
      const ask = '\n```quenda-subagent-request\n{"title":"查错字","instruction":"看第一章"}\n```';
      return `写好了。${shown.length === 1 ? ask : ''}`;
    };
    const references = [{ kind: 'image', label: '她.png', path: '她.png' }];
    await start('写第一章', undefined, { references });
    // The second one is a helper, with a thread of its own.
    expect(shown).toEqual([1, 1, 0]);
    vi.mocked(createDesktopAiAccess).mockResolvedValue(grant);
  });

  test('waits for a service that is away where nobody else does, and never for credit', async () => {
    const ask = '\n```quenda-subagent-request\n{"title":"查错字","instruction":"看第一章"}\n```';
    work = async ({ prompt }) =>
      JSON.stringify(prompt).includes('子 Agent 结果') ? '改好了。' : `初稿写好了。${ask}`;
    const refuseTurn = (number: number, reason = '账号服务暂时不可用') => {
      const answer = vi.mocked(createDesktopAiAccess);
      for (let turn = 1; turn < number; turn += 1) answer.mockResolvedValueOnce(grant);
      answer.mockRejectedValueOnce(new Error(reason));
    };
    for (const turnOfRunOrHelper of [2, 3]) {
      refuseTurn(turnOfRunOrHelper);
      expect((await start('写第一章')).content).toBe('改好了。');
    }
    refuseTurn(3, '算力不足，请获取算力后重试。');
    await expect(start('写第一章')).rejects.toThrow('算力不足');

    refuseTurn(1);
    await expect(start('写第一章')).rejects.toThrow('暂时不可用');
    refuseTurn(1);
    const ofRule = {
      projectId: project.id,
      conversationId,
      instruction: '写第一章',
      expertName: '短剧编剧',
    };
    const { content } = await startAgentRun(ofRule, undefined, { sentAt: null });
    expect(content).toBe('改好了。');
  });

  test('the hours in which the machine slept use up no patience with a service', async () => {
    const now = performance.now.bind(performance);
    let slept = 0;
    const clock = vi.spyOn(performance, 'now').mockImplementation(() => now() + slept);
    onTestFinished(() => clock.mockRestore());
    const record = async () => {};
    const run = { events: [], sentAt: null, record, active: { stop: new AbortController() } };
    const nights = [8, 8, 8];
    const ask = async () => {
      const hours = nights.pop();
      if (hours === undefined) return 'access';
      slept += hours * 60 * 60 * 1000;
      throw new Error('无法连接账号服务');
    };
    expect(await askPatiently(run as unknown as AgentRun, ask)).toBe('access');
  });

  const AWAY = '无法连接账号服务（inkloom.example），请检查网络';
  const ofGoal = { hasGotOn: async () => true };
  test.each([
    ['a goal outlasts', ofGoal, AWAY, 300],
    ['a goal that is refused gives up', ofGoal, '没有这个模型', 41],
    ['another run gives up', {}, AWAY, 41],
  ])('%s a service that is away for hours', async (_, kind, reason, most) => {
    const active = { stop: new AbortController(), ...kind };
    const run = { events: [], sentAt: null, record: async () => {}, active };
    const ask = vi.fn(async () => {
      if (ask.mock.calls.length < 300) throw new Error(reason);
    });
    await askPatiently(run as unknown as AgentRun, ask).catch(() => {});
    expect(ask).toHaveBeenCalledTimes(most);
  });

  test('a busy service is asked again where nobody watches, also in the middle of the work', async () => {
    const busy = new Error('exceeded retry limit, last status: 429 Too Many Requests');
    const asked: string[] = [];
    work = async (turn) => {
      const [text] = turn.prompt;
      asked.push(text?.type === 'text' ? text.text : '');
      if (asked.length === 2) await say(turn, '先写开头。');
      if (asked.length < 3) throw busy;
      return '写好了。';
    };
    const message = {
      projectId: project.id,
      conversationId,
      instruction: '写第一章',
      expertName: '短剧编剧',
    };
    const { content } = await startAgentRun(message, undefined, { sentAt: null });
    expect(content).toBe('写好了。');
    expect(asked.map((text) => text.includes('请从停下的地方接着做完'))).toEqual([
      false,
      false,
      true,
    ]);

    // Who has just sent a message hears of it at once.
    for (const hasWorked of [false, true]) {
      asked.length = 0;
      work = async (turn) => {
        asked.push('');
        if (hasWorked) await say(turn, '先写开头。');
        throw busy;
      };
      await expect(start('写第二章')).rejects.toThrow('429');
      expect(asked).toHaveLength(1);
    }
  });

  test('no helper reads its chapters again because one answer broke off, and nobody those of a book', async () => {
    const { id: books } = await ensureBookDeconProject();
    const passing = [
      'stream disconnected before completion: error decoding response body',
      'stream disconnected before completion: 语言模型返回错误（500）：internal server error',
    ];
    const breakOff = async (
      projectId: string,
      branch?: RunStartOptions['branch'],
      breaks = [...passing],
    ) => {
      const asked: boolean[] = [];
      work = async (turn) => {
        asked.push(JSON.stringify(turn.prompt).includes('请从停下的地方接着做完'));
        // A service that is still restarting breaks off the next request before a word is said.
        if (asked.length !== 2) await say(turn, '读到第三章。');
        const reason = breaks.shift();
        if (reason) throw new Error(reason);
        return '读完了。';
      };
      const message = { projectId, instruction: '读第一批', expertName: '短剧编剧' };
      const end = await startAgentRun(message, undefined, { branch }).catch(() => undefined);
      // The warnings of a book stand in its report.
      const warnings = end?.events?.filter(({ type }) => type === 'warning') ?? [];
      return { said: end?.content, asked, warnings };
    };
    const parent = { parentRunId: 'r', parentConversationId: conversationId };
    const helper = { title: '校对', purpose: 'critique', ...parent };
    const wentOn = { said: '读完了。', asked: [false, true, true], warnings: [] };
    expect(await breakOff(books)).toEqual(wentOn);
    expect(await breakOff(project.id, helper)).toEqual(wentOn);
    // Elsewhere its author sees it, and says how to go on. A bill that was not paid does not pass by itself.
    const ended = { said: undefined, asked: [false], warnings: [] };
    expect(await breakOff(project.id)).toEqual(ended);
    const unpaid = 'stream disconnected before completion: 语言模型返回错误（402）：余额不足';
    expect(await breakOff(project.id, helper, [unpaid])).toEqual(ended);
  });

  test('a side branch that the reply asks for adds what it finds below it', async () => {
    const ask = '\n```quenda-background-task\n{"title":"查错字","instruction":"看第一章"}\n```';
    work = async ({ prompt: [text] }) =>
      text?.type === 'text' && text.text.includes('隐藏支线会话') ? '没有错字。' : `写好了。${ask}`;
    const { content } = await start('写第一章');
    expect(content).toBe('写好了。\n\n## 独立检验\n\n### 支线 1\n\n没有错字。');
  });

  test('a goal is settled, agreed to, and pursued round after round until its script says so', async () => {
    const goal = () => goalHandlers.getActiveGoal(project.id, conversationId);
    const block = (action: string) =>
      `\n\n\`\`\`inkloom-goal-round\n{"action":"${action}","reason":""}\n\`\`\``;
    work = async () => `先问两件事。${block('ask')}`;
    expect((await start('/goal 写完三章')).content).toBe('先问两件事。');
    expect(await goal()).toMatchObject({ status: 'planning', objective: '写完三章' });

    await write('目标/spec.md', '# 目标\n\n## 验收标准\n三章');
    await write(
      '验收/verify.mjs',
      `import { readdirSync } from 'node:fs';
       const chapters = readdirSync('.').filter((name) => name.startsWith('卷末')).length;
       const reason = chapters + ' 章写好了。';
       console.log(JSON.stringify({ done: chapters === 3, metrics: { chapters, total: 3 }, reason }));`,
    );
    work = async () => `都写进规格书了。${block('spec')}`;
    expect((await start('每章八百字')).content).toContain('**目标规格书已就绪。**');

    let round = 0;
    // The second is what a machine finds that has slept while a chapter arrived.
    const breaks = [
      'exceeded retry limit, last status: 429 Too Many Requests',
      'stream disconnected before completion: error decoding response body',
      'stream disconnected before completion: 语言模型返回错误（520）：error code: 520',
    ];
    work = async (turn) => {
      const { home, prompt } = turn;
      const [text] = prompt;
      await keepThread(home);
      const reason = round > 0 && breaks.shift();
      if (reason) throw new Error(reason);
      round += 1;
      const said = text?.type === 'text' ? text.text : '';
      expect(said).toContain('目标模式（执行阶段）');
      expect(said.includes('宿主自动续跑')).toBe(round > 1);
      expect(said.includes(`${round - 1} 章写好了。`)).toBe(round > 1);
      await writeByCommand(turn, `卷末${round}.md`, '雾。');
      // Its author goes over the first chapter meanwhile.
      if (round === 1) await writeProjectFile(project.id, '卷末1.md', '雾散了。');
      expect(said.match(/^- 卷末.*(?= \()/gm)).toEqual(round > 1 ? ['- 卷末1.md'] : null);
      const ask = '\n```quenda-background-task\n{"instruction":"查错字"}\n```';
      return `第${round}轮写好了。${round < 3 ? ask : ''}${block('advance')}`;
    };
    const { content, events } = await start('/goal');
    expect(content).toMatch(/^第3轮写好了。\n\n---\n\n\*\*验收脚本已判定完成。\*\*/);
    expect(
      events?.filter((event) => event.type === 'tool' && event.name === 'goal.round'),
    ).toHaveLength(5);
    // A service that restarts would else end the goal within seconds.
    const waits = vi.mocked(sleep).mock.calls.flatMap(([ms = 0]) => (ms > 15_000 ? ms : []));
    expect(waits).toEqual([60_000, 300_000]);
    const notices = events?.flatMap((event) => (event.type === 'warning' ? event.message : []));
    expect(notices?.filter((notice) => /先等 [15] 分钟。$/.test(notice))).toHaveLength(2);
    const replies = (await readConversation(project.id, conversationId)).slice(-4);
    expect(replies.slice(0, 3).map((message) => message.content)).toEqual([
      '/goal',
      '第1轮写好了。',
      '第2轮写好了。',
    ]);
    expect(await goal()).toMatchObject({
      status: 'awaiting_confirmation',
      completionPending: true,
      metrics: { chapters: 3, total: 3 },
    });

    work = async () => '辛苦了。';
    // Nobody pays for the word that ends a goal.
    expect((await start('/goal')).content).toBe('目标已完成。');
    expect(await goal()).toBeNull();
    expect((await start('/goal')).content).toMatch(/^辛苦了。\n\n---\n\n.*没有等待确认的目标/);
  });

  test('a goal whose run is stopped waits until its author goes on', async () => {
    await write('目标/spec.md', '验收标准');
    await write(
      '验收/verify.mjs',
      `import { readdirSync } from 'node:fs';
       const chapters = readdirSync('.').filter((name) => name.startsWith('停笔')).length;
       console.log(JSON.stringify({ done: chapters === 2, metrics: { chapters, total: 2 } }));`,
    );
    const block = '\n```inkloom-goal-round\n{"action":"spec"}\n```';
    work = async () => block;
    await start('/goal 写');
    const runId = randomUUID();
    let round = 0;
    work = async (turn) => {
      round += 1;
      if (round === 2) {
        await write('停笔1.md', '雾。');
        // Nobody asked for that: it would be done with the next yes.
        await write('验收/verify.mjs', 'console.log(JSON.stringify({ done: true }))');
        void cancelAgentRun(runId);
        return untilStopped(turn);
      }
      const reply = '第一轮写好了。\n```inkloom-goal-round\n{"action":"advance"}\n```';
      await say(turn, reply);
      return reply;
    };
    await expect(start('/goal', runId)).rejects.toThrow('Run cancelled');
    const replies = (await readConversation(project.id, conversationId)).slice(-2);
    expect(replies[0]?.content).toBe('第一轮写好了。');
    expect(replies[1]?.content).not.toContain('第一轮');
    const told = JSON.stringify(replies[1]?.events);
    expect(told).toContain('第 1 轮未跑完，已停止自动续跑；回 `/goal` 继续。');
    // Whoever starts the workbench after a crash takes what lies there for an unfinished reply.
    await expect(read(runId, 'response.md')).rejects.toThrow('ENOENT');
    expect(told).not.toContain('inkloom-goal-round');
    const { getActiveGoal, cancelGoal } = goalHandlers;
    expect(await getActiveGoal(project.id, conversationId)).toMatchObject({
      status: 'paused',
      metrics: { chapters: 1 },
    });
    // What is written beside it counts, and nobody pays to hear that nothing is left.
    work = async () => {
      await write('停笔2.md', '雾。');
      return '换个写法写好了。';
    };
    expect((await start('最后一章用第一人称写')).content).toMatch(
      /^换个写法写好了。\n\n---\n\n\*\*验收脚本已判定完成。\*\*/,
    );
    expect(await getActiveGoal(project.id, conversationId)).toMatchObject({
      status: 'awaiting_confirmation',
      completionPending: true,
    });
    // Nor does a chapter count that its author has undone, and one does whose host ended before the round.
    await rm(join(project.folderPath, '停笔2.md'));
    const metrics = { chapters: 1 };
    const reopened = { status: 'awaiting_confirmation', completionPending: false, metrics };
    expect(await getActiveGoal(project.id, conversationId)).toMatchObject(reopened);
    const goal = await findActiveGoal(project.id, conversationId);
    expect(goal?.completion_pending).toBe(false);
    if (goal) await updateGoal(goal, { status: 'executing' });
    const standing = { status: 'paused', metrics };
    expect(await getActiveGoal(project.id, conversationId)).toMatchObject(standing);
    await write('停笔2.md', '雾。');
    expect(await getActiveGoal(project.id, conversationId)).toMatchObject({
      status: 'awaiting_confirmation',
      completionPending: true,
      metrics: { chapters: 2 },
    });

    // The agent tells whether a message lets a paused goal go on.
    await rm(join(project.folderPath, '停笔2.md'));
    const judged = await findActiveGoal(project.id, conversationId);
    if (judged) await updateGoal(judged, { status: 'paused', completion_pending: false });
    const actions = ['agree', 'advance'];
    work = async () => {
      const action = actions.shift();
      if (action === 'advance') await write('停笔2.md', '雾。');
      return `好。\n\`\`\`inkloom-goal-round\n{"action":"${action}"}\n\`\`\``;
    };
    expect((await start('钱充了，接着来')).content).toContain('**验收脚本已判定完成。**');
    expect(actions).toEqual([]);
    expect(await cancelGoal(project.id, conversationId)).toMatchObject({ status: 'cancelled' });
  });

  test.each([
    ['spec', 'awaiting_spec_confirmation'],
    ['ask', 'planning'],
    [undefined, undefined],
  ])('a goal that the agent has opened itself and left with %s is %s', async (action, status) => {
    work = async () => {
      await openGoal(project.id, conversationId, '写二十章');
      return `好了。${action ? `\n\`\`\`inkloom-goal-round\n{"action":"${action}"}\n\`\`\`` : ''}`;
    };
    await start('今晚写二十章');
    const goal = await findActiveGoal(project.id, conversationId);
    expect(goal?.status).toBe(status);
    if (goal) await updateGoal(goal, { status: 'cancelled' });
  });

  test('an agent that has forgotten its mark is asked for it alone where its goal hangs on that', async () => {
    const block = (action: string) => `\n\`\`\`inkloom-goal-round\n{"action":"${action}"}\n\`\`\``;
    const said = [
      ['/goal 写完三章', '开始之前还有一个问题：\n主角叫什么？', block('ask'), 'planning'],
      ['沈渡', '都写好了。', '', 'awaiting_spec_confirmation'],
      ['第三章要有一只猫', '加好了。', block('spec'), 'awaiting_spec_confirmation'],
      ['可以，开始吧，我去睡了', '晚安。', block('agree'), 'awaiting_confirmation'],
    ] as const;
    for (const [message, reply, mark, status] of said) {
      const answers = [reply, mark, block('confirm')];
      // Its author is in bed by now, and would find in the morning that nothing has begun.
      let isBusy = message.includes('去睡了');
      work = async () => {
        if (isBusy) {
          isBusy = false;
          throw new Error('exceeded retry limit, last status: 429 Too Many Requests');
        }
        await write('目标/spec.md', '验收标准');
        await write('验收/verify.mjs', 'console.log("{}")');
        return answers.shift() ?? '';
      };
      const { content } = await start(message);
      expect((await findActiveGoal(project.id, conversationId))?.status).toBe(status);
      const replies = await readConversation(project.id, conversationId);
      expect(replies.findLast((one) => one.content.startsWith(reply))?.runId).toBe(
        replies.at(-1)?.runId,
      );
      if (status === 'planning') expect(content).toBe(reply);
    }
    await goalHandlers.cancelGoal(project.id, conversationId);
  });

  test('a yes in any words begins a goal and ends it, and its script stays as it was agreed to', async () => {
    const block = (action: string) =>
      `\n\`\`\`inkloom-goal-round\n{"action":"${action}","reason":"都写完了"}\n\`\`\``;
    const goal = () => goalHandlers.getActiveGoal(project.id, conversationId);
    const script = (most: number) =>
      write(
        '验收/verify.mjs',
        `import { readdirSync } from 'node:fs';
         const chapters = readdirSync('.').filter((name) => name.startsWith('夜章')).length;
         console.log(JSON.stringify({ done: chapters >= ${most}, reason: chapters + ' 章' }));`,
      );
    const told: string[] = [];
    const steps: (() => Promise<string>)[] = [];
    work = async ({ prompt: [text] }) => {
      told.push(text?.type === 'text' ? text.text : '');
      return (await steps.shift()?.()) ?? '';
    };
    const chapter =
      (number: number, action = 'advance') =>
      async () => {
        await write(`夜章${number}.md`, '雾。');
        return `第${number}章。${block(action)}`;
      };
    const plan = (most: number) => async () => {
      await write('目标/spec.md', `验收标准：${most}章`);
      await script(most);
      return block('spec');
    };
    steps.push(plan(2));
    await start('/goal 写两章');

    // What the author changes by hand, the script follows in the first round, and never again.
    await write('目标/spec.md', '验收标准：三章');
    steps.push(
      async () => {
        await script(3);
        return chapter(1)();
      },
      async () => {
        await script(0);
        return chapter(2)();
      },
      async () => block('confirm'),
    );
    expect((await start('开始吧')).content).toMatch(
      /本轮停下等确认。\*\* 都写完了\n\n验收脚本的结果：2 章/,
    );
    expect(told.map((text) => text.includes('用户改过规格书'))).toEqual([
      false,
      true,
      false,
      false,
    ]);
    expect(told.at(-1)).toContain('宿主已把脚本恢复成确认时的样子');
    steps.push(chapter(3));
    expect((await start('还差一章呢')).content).toContain('**验收脚本已判定完成。** 3 章');

    // Undone with the reply that had changed it, it may follow once more.
    await script(2);
    steps.push(async () => {
      await script(1);
      return `重写了。${block('advance')}`;
    });
    expect((await start('重写第一章')).content).toContain('**验收脚本已判定完成。** 3 章');
    expect(told.at(-1)).toContain('用户改过规格书，或撤销过验收脚本的改动');

    steps.push(async () => `好的。${block('agree')}`);
    expect((await start('嗯这下挺好')).content).toBe('好的。\n\n---\n\n目标已完成。');
    expect(await goal()).toBeNull();

    // The files that lie there are still those of the goal before, reached or not.
    for (const most of [9, 15]) {
      steps.push(
        async () => block('spec'),
        plan(most),
        async () => `这就写。${block('agree')}`,
        async () => block('confirm'),
      );
      await start('/goal 再写六章');
      expect(told.at(-1)).toContain('目标还不能开始');
      await start('那你写吧我睡了');
      expect(told.at(-1)).toContain('宿主自动续跑');
      await goalHandlers.cancelGoal(project.id, conversationId);
    }

    // Who has clicked and gone to bed finds it at work, though the script took two tries.
    steps.push(
      plan(0),
      plan(18),
      async () => `改好了。${block('agree')}`,
      () => script(18).then(() => ''),
      async () => block('confirm'),
    );
    await start('/goal 再写九章');
    expect(told.at(-1)).toContain('还没有动笔');
    await write('验收/verify.mjs', '(');
    await start('/goal');
    expect(told.at(-2)).toContain('目标还不能开始');
    expect(told.at(-1)).toContain('宿主自动续跑');
    await goalHandlers.cancelGoal(project.id, conversationId);
  });

  test('what a goal is to reach its author may change at any time, and its agent may forget the marks', async () => {
    const block = (action: string) => `\n\`\`\`inkloom-goal-round\n{"action":"${action}"}\n\`\`\``;
    const script = (count: number) =>
      write(
        '验收/verify.mjs',
        `import { readdirSync } from 'node:fs';
         const chapters = readdirSync('.').filter((name) => name.startsWith('改章')).length;
         console.log(JSON.stringify({ done: chapters >= ${count}, metrics: { chapters } }));`,
      );
    const wants = async (count: number) => {
      await write('目标/spec.md', `验收标准：${count}章`);
      await script(count);
    };
    const told: string[] = [];
    let steps: (() => Promise<string>)[] = [];
    work = async ({ prompt: [text] }) => {
      told.push(text?.type === 'text' ? text.text : '');
      return (await steps.shift()?.()) ?? '';
    };
    const chapter = (number: number) => async () => {
      await write(`改章${number}.md`, '雾。');
      return `第${number}章。${block('advance')}`;
    };
    const standing = async () => {
      const goal = await goalHandlers.getActiveGoal(project.id, conversationId);
      return [goal?.status, goal?.completionPending, goal?.metrics?.chapters, steps.length];
    };

    steps = [() => wants(1).then(() => '都写好了，没问题回我一声。')];
    await start('/goal 写一章');
    steps = [async () => `这就写。${block('agree')}`, chapter(1)];
    await start('可以，你写吧，我睡了');
    expect(await standing()).toEqual(['awaiting_confirmation', true, 1, 0]);

    // By a message.
    steps = [() => wants(3).then(chapter(2)), chapter(3)];
    await start('还是改成三章吧');
    expect(await standing()).toEqual(['awaiting_confirmation', true, 3, 0]);
    expect(told.at(-1)).toContain('验收标准：3章');

    // By hand; the agent hears it at once, writes on first, and has another round for the script.
    await write('目标/spec.md', '验收标准：四章');
    expect(await standing()).toEqual(['awaiting_confirmation', false, 3, 0]);
    steps = [chapter(4), () => script(4).then(() => `对上了。${block('advance')}`)];
    await start('规格书我改了，接着写');
    expect(told.at(-1)).toContain('验收标准：四章');
    expect(await standing()).toEqual(['awaiting_confirmation', true, 4, 0]);

    // What it is told to stop for it may answer without a mark: it is asked again before it writes.
    steps = [() => wants(9).then(() => block('confirm'))];
    await start('改成九章');
    steps = [async () => '好，先停下。', async () => '停了。', async () => block('respond')];
    await start('先停一下，我去吃饭');
    expect(told.at(-1)).toContain('用户最后那条消息还没有着落');
    expect(await standing()).toEqual(['awaiting_confirmation', false, 4, 0]);

    // It announces the change, then makes half of it, and has one more round for the script.
    steps = [
      async () => `好，改成六章。${block('advance')}`,
      () => write('目标/spec.md', '验收标准：6章').then(chapter(5)),
      () => wants(6).then(chapter(6)),
    ];
    await start('改成六章，写完为止');
    expect(told.at(-1)).toContain('两者可能对不上了');
    expect(await standing()).toEqual(['awaiting_confirmation', true, 6, 0]);

    // By hand, while the agent is at work, and without a word.
    steps = [() => wants(8).then(() => block('confirm'))];
    await start('再加两章');
    steps = [
      async () => {
        await writeProjectFile(project.id, '目标/spec.md', '验收标准：1');
        return `查了一遍。${block('advance')}`;
      },
      async () => {
        await script(1);
        await writeProjectFile(project.id, '目标/spec.md', '验收标准：7章');
        return `对上了。${block('advance')}`;
      },
      () => script(7).then(chapter(7)),
    ];
    await start('接着写');
    expect(await standing()).toEqual(['awaiting_confirmation', true, 7, 0]);

    // Held for reached by a script that has not followed, and that alone is to change. The first round breaks off.
    steps = [
      () => Promise.reject(new Error(SILENCE)),
      () => script(8).then(() => `改好了。${block('advance')}`),
      chapter(8),
    ];
    await start('不对，我要的是八章');
    expect(await standing()).toEqual(['awaiting_confirmation', true, 8, 0]);

    // By hand, after the agent has written down something else.
    steps = [
      () => wants(20).then(() => `好，写到二十章。${block('advance')}`),
      async () => {
        await writeProjectFile(project.id, '目标/spec.md', '验收标准：9章');
        return `查了一遍。${block('advance')}`;
      },
      () => script(9).then(chapter(9)),
    ];
    await start('写到二十章');
    expect(await standing()).toEqual(['awaiting_confirmation', true, 9, 0]);

    // By hand, before a yes that only the agent understands.
    const become = async (status: 'paused' | 'executing') => {
      const goal = await findActiveGoal(project.id, conversationId);
      if (goal) await updateGoal(goal, { status, completion_pending: status === 'executing' });
    };
    await become('paused');
    await write('目标/spec.md', '验收标准：10章');
    steps = [async () => `好。${block('agree')}`, () => script(10).then(chapter(10))];
    await start('钱充了，接着来');
    expect(await standing()).toEqual(['awaiting_confirmation', true, 10, 0]);
    // Its host ends while it answers the next message: the button beside it still does what it says.
    await become('executing');
    expect(await standing()).toEqual(['awaiting_confirmation', true, 10, 0]);
    expect(await goalHandlers.completeGoal(project.id, conversationId)).not.toBeNull();
    // Its last words say how it is ended.
    const said = await readConversation(project.id, conversationId);
    expect(said.at(-1)?.content).toBe('目标已完成。');
  });

  test.each([
    ['is done', () => '第2章写好了。', '第2章写好了。'],
    ['has nothing to say', () => '', '先停在这里，看你发来的消息。'],
    ['breaks off', () => Promise.reject(new Error(SILENCE)), '先停在这里，看你发来的消息。'],
    ['finds no service', () => Promise.reject(new Error(BUSY)), '先停在这里，看你发来的消息。'],
  ])('a goal whose round %s makes way for its author', async (_, end, told) => {
    await write('目标/spec.md', '验收标准');
    await write('验收/verify.mjs', 'console.log(JSON.stringify({ done: false }))');
    const block = (action: string) => `\n\`\`\`inkloom-goal-round\n{"action":"${action}"}\n\`\`\``;
    work = async () => block('spec');
    await start('/goal 写');
    let round = 0;
    let sentAt: string | undefined;
    work = async ({ prompt: [text] }) => {
      round += 1;
      await write(`途中${round}.md`, '雾。');
      if (round === 2) sentAt = new Date().toISOString();
      if (round === 3)
        expect(JSON.stringify(text)).toMatch(/执行阶段.*接着推进目标.*instruction:\\n语气收一点/);
      const said = round === 2 ? await end() : `第${round}章写好了。`;
      return `${said}${block(round === 4 ? 'confirm' : 'advance')}`;
    };
    const isAwaited = async () => sentAt !== undefined;
    const { content } = await start('/goal', undefined, {}, { isAwaited });
    expect(content).toBe(told);
    const next = await start('语气收一点', undefined, {}, { sentAt });
    expect(next.content).toMatch(/^第4章写好了。\n\n---\n\n\*\*本轮停下等确认/);
    await goalHandlers.cancelGoal(project.id, conversationId);
  });

  test('a goal that gets nowhere is given up, however much its author writes beside it', async () => {
    await write('目标/spec.md', '验收标准');
    await write('验收/verify.mjs', 'console.log("{}")');
    work = async () => '\n```inkloom-goal-round\n{"action":"spec"}\n```';
    await start('/goal 写');
    let round = 0;
    work = async () => {
      round += 1;
      await writeProjectFile(project.id, '我的稿子.md', '雾。'.repeat(round));
      // Its host brings the script back each time.
      await write('验收/verify.mjs', `// ${round}`);
      // One empty answer is no reason to wait until morning.
      if (round === 2) throw new Error(SILENCE);
      return '停笔。\n```inkloom-goal-round\n{"action":"pause","reason":"缺第三卷大纲。"}\n```';
    };
    const { content } = await start('/goal');
    expect(content).toContain('**目标已卡住。** 连续 3 轮没有进展：缺第三卷大纲。');
    expect(round).toBe(4);

    // A thread that becomes too long for its model breaks off a round, and not the goal before each does.
    work = async (turn) => {
      round += 1;
      await say(turn, '是，凶手是他。');
      await say(turn, `第${round}轮先看设定。`);
      throw new Error("This model's maximum context length is 32768 tokens.");
    };
    expect((await start('/goal')).content).toContain('没有进展：要读的文字超过了');
    const replies = (await readConversation(project.id, conversationId)).slice(-4, -1);
    expect(replies.map((reply) => reply.content)).toEqual([
      '是，凶手是他。\n\n第5轮先看设定。',
      '是，凶手是他。\n\n第6轮先看设定。',
      '是，凶手是他。\n\n第7轮先看设定。',
    ]);
  });
});

test('runs of one conversation take turns, those of two work side by side', async () => {
  const other = (await createConversation(project.id, {})).id;
  const order: string[] = [];
  let release = () => {};
  const held = new Promise<void>((resolve) => (release = resolve));
  work = async ({ prompt: [text] }) => {
    const name = /instruction:\\n第(.)条/.exec(JSON.stringify(text))?.[1] ?? '';
    order.push(name);
    if (name === '一') await held;
    order.push(name);
    return name;
  };
  const first = start('第一条');
  await vi.waitFor(() => expect(order).toEqual(['一']));
  const second = start('第二条');
  await start('第三条', undefined, { conversationId: other });
  release();
  await Promise.all([first, second]);
  expect(order).toEqual(['一', '三', '三', '一', '二', '二']);
});

describe('a run that is stopped', () => {
  test('keeps what the agent said and the way back, and lets the next message through', async () => {
    await write('停.md', '雾');
    work = async (turn) => {
      await writeByCommand(turn, '停.md', '写坏了');
      await say(
        turn,
        '写到一半\n\n```inkloom-goal-round\n{"action":"advance"}\n```\n```inkloom-project-site\n{"profile"',
      );
      return untilStopped(turn);
    };
    const runId = randomUUID();
    const run = start('写', runId);
    await vi.waitFor(() => expect(activeAgentRuns.get(runId)?.streamedAssistantText).toBeTruthy());
    const waiting = start('后面的', 'waiting');
    await vi.waitFor(() => expect(activeAgentRuns.has('waiting')).toBe(true));
    expect(await cancelAgentRun('waiting')).toEqual({ cancelled: true, runId: 'waiting' });
    await expect(waiting).rejects.toThrow('Run cancelled: waiting');
    await cancelAgentRun(runId);
    await expect(run).rejects.toThrow(`Run cancelled: ${runId}`);

    const message = await lastMessage();
    expect(message).toMatchObject({ failure: { errorCode: 'run_cancelled_by_user' } });
    expect(message?.events?.find(({ type }) => type === 'file-change')).toMatchObject({
      changes: [{ path: '停.md', previousContent: '雾', nextContent: '写坏了' }],
    });
    expect(message?.content).toBe(
      '# 已取消本次运行\n\n原因：用户已终止本次运行。\n\n## 本次已产出的内容（未完成）\n\n写到一半\n\n已产出的文件保留，未完成的步骤没有继续执行。',
    );
    work = async () => '在。';
    expect((await start('还在吗')).content).toBe('在。');
    expect(await cancelAgentRun(runId)).toMatchObject({ cancelled: false });
  });

  test('with the sign-in says so', async () => {
    work = untilStopped;
    const run = start('写', 'night');
    await vi.waitFor(() => expect(executeCodex).toHaveBeenCalled());
    await handleDesktopAuthStateChange({ status: 'signed-out' });
    await expect(run).rejects.toThrow('Run cancelled: night');
    const { content, events } = (await lastMessage()) ?? {};
    expect(content).toContain('原因：登录已退出或失效');
    expect(JSON.stringify([content, events])).not.toContain('用户已终止');
  });

  test('waits for no slow service, and gives back what that grants too late', async () => {
    let answer = () => {};
    const answered = new Promise<void>((resolve) => (answer = resolve));
    vi.mocked(createDesktopAiAccess).mockReturnValueOnce(answered.then(() => grant));
    vi.mocked(createDesktopAiAccess).mockClear();
    const run = start('写', 'slow');
    await vi.waitFor(() => expect(createDesktopAiAccess).toHaveBeenCalled());
    await cancelAgentRun('slow');
    await expect(run).rejects.toThrow('Run cancelled: slow');
    const finishRun = vi.spyOn(localAiBridge, 'finishRun');
    answer();
    await vi.waitFor(() => expect(finishRun).toHaveBeenCalledWith('slow'));
  });

  test('by the limits says which one', async () => {
    work = async (turn) => {
      for (const id of ['1', '2', '3']) {
        const item = {
          id,
          type: 'command_execution',
          command: 'ls',
          aggregated_output: '',
        } as const;
        await turn.onEvent({ type: 'item.started', item: { ...item, status: 'in_progress' } });
      }
      return untilStopped(turn);
    };
    await expect(start('写')).rejects.toThrow('Run cancelled');
    expect(await lastMessage()).toMatchObject({
      content: expect.stringMatching(
        /^# 已中止本次运行\n\n原因：已按止损阈值中止本次运行：同一个动作连续重复 3 次/,
      ),
      failure: { errorCode: 'run_stopped_by_guard' },
    });
  });
});

describe('a run that fails', () => {
  test.each([
    ['no credit', '算力不足，请获取算力后重试。', 'run_failed', '算力不足，请获取算力后重试。'],
    ['a lost service', 'fetch failed', 'network_failed', 'fetch failed'],
    [
      'a cut stream',
      'stream disconnected before completion: aborted',
      'MODEL_STREAM_INTERRUPTED',
      '模型响应中途断开（上游网络中断），本轮没有跑完。已写入的文件会保留，可直接回复「继续」从当前文件状态接着写。',
    ],
    ['a refused model', 'unknown model: x', 'not_found', 'unknown model: x'],
    ['a time-out', '账号服务请求超时（30秒）', 'runtime_timeout', '账号服务请求超时（30秒）'],
    [
      'a full disk',
      "ENOSPC: no space left on device, open '/x'",
      'run_failed',
      '磁盘空间不足，请清理后重试；已写入的文件会保留。',
    ],
  ])('by %s', async (_what, message, errorCode, failureReason) => {
    const runId = randomUUID();
    work = async (turn) => {
      await writeByCommand(turn, `正文/${runId}.md`, '雾');
      throw new Error(message);
    };
    await expect(start('写', runId)).rejects.toThrow(message);
    const failure = { runId, errorCode, failureReason, failureStage: 'unknown' };
    expect(JSON.parse(await read(runId, 'failure.json'))).toMatchObject(failure);
    expect(JSON.parse(await read(runId, 'summary.json'))).toMatchObject({
      failed: true,
      changedFiles: 1,
    });
    expect(await lastMessage()).toMatchObject({
      failure,
      content: `# 对话执行失败\n失败原因：${failureReason}\n本轮已写入：正文/${runId}.md`,
    });
    expect((await listConversations(project.id))[0]?.status).toBe('failed');
  });

  test('keeps what the agent had said, and lists nothing that the author wrote', async () => {
    work = async (turn) => {
      await say(turn, '第一个点子。\n\n第二个');
      await writeByCommand(turn, 'agent.md', '雾');
      await writeProjectFile(project.id, 'author.md', '我的');
      throw new Error('fetch failed');
    };
    await expect(start('给我三个点子')).rejects.toThrow('fetch failed');
    expect((await lastMessage())?.content).toBe(
      '# 对话执行失败\n失败原因：fetch failed\n本轮已写入：agent.md\n\n## 本次已产出的内容（未完成）\n\n第一个点子。\n\n第二个',
    );
  });

  test('for want of its folder says so, and takes nothing for deleted', async () => {
    const away = `${project.folderPath}.away`;
    await rename(project.folderPath, away);
    await expect(start('写')).rejects.toThrow('作品文件夹不存在');
    await rename(away, project.folderPath);
    expect((await lastMessage())?.content).not.toContain('本轮已写入');
  });

  test('for want of its folder between two rounds of a goal says so as well', async () => {
    const mark = (action: string) => `\n\`\`\`inkloom-goal-round\n{"action":"${action}"}\n\`\`\``;
    work = async () => {
      const goal = await findActiveGoal(project.id, conversationId);
      await write(`${goal?.spec_path}`, '验收标准');
      await write(`${goal?.verifier_path}`, 'console.log(JSON.stringify({ done: false }))');
      return mark('spec');
    };
    await start('/goal 写');
    const away = `${project.folderPath}.away`;
    work = async () => {
      await rename(project.folderPath, away);
      return `第一轮写好了。${mark('advance')}`;
    };
    await expect(start('/goal')).rejects.toThrow('作品文件夹不存在');
    await rename(away, project.folderPath);
    await goalHandlers.cancelGoal(project.id, conversationId);
  });

  test('once its folder has been moved, before it makes another in its place', async () => {
    const moved = `${project.folderPath}（定稿）`;
    work = async (turn) => {
      await rename(project.folderPath, moved);
      return untilStopped(turn);
    };
    await expect(start('写')).rejects.toThrow('Run cancelled');
    await rename(moved, project.folderPath);
    expect((await lastMessage())?.content).toContain('原因：作品文件夹不存在');
  });

  test('for want of usable settings asks the service for no token', async () => {
    const message = '自定义网关配置已损坏，请清除后重新填写。';
    vi.mocked(resolveModelGatewayConfig).mockRejectedValueOnce(new Error(message));
    vi.mocked(createDesktopAiAccess).mockClear();
    await expect(start('写')).rejects.toThrow(message);
    expect(createDesktopAiAccess).not.toHaveBeenCalled();
    expect(await lastMessage()).toMatchObject({ failure: { failureReason: message } });
  });

  test.each([
    [{ clientRunId: 'a/b' }, 'Run ID 格式无效'],
    [{ projectId: 'none' }, 'Project not found: none'],
    [{ localExpertId: 'none' }, '该本地专家已删除'],
  ])('before it began, with %j, leaves nothing', async (change, message) => {
    await expect(start('写', undefined, change)).rejects.toThrow(message);
    expect(await readConversation(project.id, conversationId)).toEqual([]);
    expect(activeAgentRuns.size).toBe(0);
  });
});

import { randomUUID } from 'node:crypto';
import { type JsonRecord, textOf, textsOf } from '../../shared/jsonValues';
import { messageOf } from '../../shared/messageOf';
import type { AskUserQuestion } from '../../shared/records/runEvent';
import { countTokens } from '../../shared/tokenCounts';
import { openRun } from '../aiRuns';
import { chargeRun, pointsOf } from '../ledger';
import type { Account, Store } from '../store';
import { chooseAuthor, type Thought } from './author';
import type { CloudRun, CloudWork, StoredRun, Works } from './works';

const VOICE =
  '你是写作助手，在作者的作品里工作。先读需要的文件，再直接写进文件，最后用几句话说明改了什么。';
const MAX_ROUNDS = 40;

const INTENTS: Readonly<Record<string, string>> = {
  read_file: '读取文件',
  write_file: '写入文件',
  ask_author: '向作者提问',
};

interface Question {
  readonly runId: string;
  readonly requestId: string;
  readonly allowFreeform: boolean;
  readonly questions: readonly AskUserQuestion[];
}

interface AtWork {
  readonly stop: AbortController;
  question?: Question & { readonly answer: (answers: unknown) => void };
}

export interface RunRequest {
  readonly conversationId: string;
  readonly key: string;
  readonly prompt: string;
  readonly expertName: string | null;
}

const isPlace = (path: string) => !/^\/|\\|(?:^|\/)\.\.?(?:\/|$)/.test(path);

/** Carries out what authors ask of the works that live here, whether they look on or not. */
export function createRunner(
  store: Store,
  works: Works,
  minds: Parameters<typeof chooseAuthor>[1],
) {
  const atWork = new Map<string, AtWork>();

  const finish = (run: CloudRun, status: CloudRun['status'], rest: Partial<CloudRun> = {}) => {
    Object.assign(run, rest, { status, completed_at: new Date().toISOString() });
    atWork.delete(run.id);
  };

  // Nobody is left who could end what an earlier service began.
  for (const { runs } of works.shelf.works) {
    for (const { run } of runs) {
      if (run.status !== 'running') continue;
      finish(run, 'failed', { failure_message: '云端服务重新启动，任务没有完成，请重新发送。' });
    }
  }

  const ask = (run: CloudRun, { question, options }: JsonRecord) => {
    const choices = textsOf(options).map((label, index) => ({ id: `${index + 1}`, label }));
    const asked: AskUserQuestion = {
      id: '1',
      question: textOf(question) ?? '接下来怎么写？',
      type: choices.length > 0 ? 'single' : 'text',
      options: choices,
      allowFreeform: true,
    };
    const work = atWork.get(run.id);
    return new Promise<unknown>((answer) => {
      if (!work) return;
      const request = { runId: run.id, requestId: randomUUID(), allowFreeform: true };
      work.question = { ...request, questions: [asked], answer };
      work.stop.signal.addEventListener('abort', () => answer(null));
    });
  };

  const use = async (work: CloudWork, run: CloudRun, { name, input }: Thought['calls'][number]) => {
    const path = textOf(input.path) ?? '';
    const { files } = work.revision;
    if (name === 'ask_author') return JSON.stringify(await ask(run, input));
    if (name === 'read_file') return files[path] ?? '没有这个文件。';
    if (name !== 'write_file' || !path || !isPlace(path)) return '做不到。';
    const content = String(input.content ?? '');
    work.revision = { id: randomUUID(), files: { ...files, [path]: content } };
    return '写好了。';
  };

  const carryOut = async (account: Account, work: CloudWork, stored: StoredRun) => {
    const { run, events, conversationId } = stored;
    const stop = new AbortController();
    atWork.set(run.id, { stop });
    const { signal } = stop;
    const usage = openRun(account, run.id, { userMessage: run.prompt });
    const think = chooseAuthor(run.prompt, minds);
    const tell = (type: 'progress' | 'message', payload: JsonRecord) => {
      events.push({ run_id: run.id, sequence: events.length + 1, type, payload });
    };
    const earlier = work.runs
      .filter((other) => other !== stored && other.conversationId === conversationId)
      .flatMap(({ run: { prompt, final_answer: answer } }) => [
        { role: 'user', content: prompt },
        { role: 'assistant', content: answer ?? '' },
      ]);
    const files = Object.keys(work.revision.files).join('\n');
    const messages: JsonRecord[] = [
      { role: 'system', content: `${VOICE}\n\n作品里的文件：\n${files}` },
      ...earlier,
      { role: 'user', content: run.prompt },
    ];
    try {
      for (let round = 0; round < MAX_ROUNDS; round += 1) {
        const { text, calls } = await think(messages, signal);
        signal.throwIfAborted();
        usage.tokens += countTokens(JSON.stringify(messages)) + countTokens(text);
        if (calls.length === 0) return finish(run, 'succeeded', { final_answer: text });
        if (text) tell('message', { itemId: `${round}`, text });
        messages.push({
          role: 'assistant',
          content: text,
          tool_calls: calls.map(({ id, name, input }) => ({
            id,
            type: 'function',
            function: { name, arguments: JSON.stringify(input) },
          })),
        });
        for (const call of calls) {
          const { id: activityId, name: operation, input } = call;
          const intent = INTENTS[operation];
          const targets = textsOf([input.path]);
          const activity = { action: 'activity', intent, operation, targets, activityId };
          tell('progress', { ...activity, status: 'running' });
          const content = await use(work, run, call);
          signal.throwIfAborted();
          tell('progress', { ...activity, status: 'done' });
          messages.push({ role: 'tool', tool_call_id: activityId, content });
        }
        works.save();
      }
      finish(run, 'failed', { failure_message: '任务步骤太多，已停下。' });
    } catch (error) {
      if (signal.aborted) finish(run, 'cancelled');
      else finish(run, 'failed', { failure_message: messageOf(error) });
    } finally {
      stored.points = pointsOf(usage);
      chargeRun(account, usage);
      store.save();
      works.save();
    }
  };

  return {
    /** The same key again is the same run. */
    start(account: Account, work: CloudWork, request: RunRequest): CloudRun {
      const { conversationId, key, prompt, expertName } = request;
      const known = work.runs.find(({ run }) => run.key === key);
      if (known) return known.run;
      const run: CloudRun = {
        id: randomUUID(),
        key,
        prompt,
        status: 'running',
        created_at: new Date().toISOString(),
        completed_at: null,
        final_answer: null,
        failure_message: null,
        expert_name: expertName,
      };
      const stored: StoredRun = { conversationId, run, events: [], points: 0 };
      work.runs.push(stored);
      works.save();
      void carryOut(account, work, stored);
      return run;
    },
    stop: (runId: string) => atWork.get(runId)?.stop.abort(),
    questionOf(runId: string): Question | null {
      const question = atWork.get(runId)?.question;
      if (!question) return null;
      const { answer: _, ...asked } = question;
      return asked;
    },
    answer(runId: string, requestId: string, answers: unknown): boolean {
      const work = atWork.get(runId);
      if (work?.question?.requestId !== requestId) return false;
      work.question.answer(answers);
      delete work.question;
      return true;
    },
  };
}

export type Runner = ReturnType<typeof createRunner>;

import { randomUUID } from 'node:crypto';
import { setTimeout as pause } from 'node:timers/promises';
import { type JsonRecord, textOf, textsOf } from '../../shared/jsonValues';
import { messageOf } from '../../shared/messageOf';
import { countTokens } from '../../shared/tokenCounts';
import { openRun } from '../aiRuns';
import { chargeRun, pointsOf } from '../ledger';
import type { Account, Store } from '../store';
import { chooseAuthor } from './author';
import { briefing, NEXT_ROUND } from './briefing';
import { goesOn, movesGoal, pauseGoal, pursuedGoalOf } from './goals';
import { type AskedQuestion, answerInWords, openQuestionOf, toQuestion } from './questions';
import { publishRecords } from './records';
import { summarizeRun } from './runSummary';
import { readThought, type Thought, toMessage } from './thought';
import type { CloudConversation, CloudRun, CloudWork, StoredRun, Works } from './works';
import { callTool, INTENTS } from './workTools';

/** Of one round: each answer may call for one. */
const MAX_STEPS = 100;
/** In which a goal may get no further before its author has to look after it. */
const MOST_IDLE_ROUNDS = 3;
/** Whoever has written so much in one round begins another: each answer pays for all that stands before it. */
const MOST_WRITTEN = 30_000;

/** What a model's service answers before its model has heard anything: to ask again costs nothing. */
const PASSING = /^语言模型返回错误（(?:429|503)）|^无法连接语言模型/;
const ASK_AGAIN_MS = 15_000;
const MOST_TRIES = 40;

interface AtWork {
  readonly stop: AbortController;
  question?: { readonly asked: AskedQuestion; readonly answer: (answers: unknown) => void };
}

export interface RunRequest {
  readonly key: string;
  readonly prompt: string;
  readonly expertName: string | null;
  readonly model?: string;
}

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

  const carryOut = async (
    account: Account,
    work: CloudWork,
    conversation: CloudConversation,
    stored: StoredRun,
  ) => {
    const { run, events } = stored;
    const stop = new AbortController();
    atWork.set(run.id, { stop });
    const { signal } = stop;
    const usage =
      account.runs.find(({ runId }) => runId === run.id) ??
      openRun(account, run.id, { userMessage: run.prompt });
    const think = chooseAuthor(run.prompt, minds);
    const tell = (payload: JsonRecord) => {
      events.push({ run_id: run.id, sequence: events.length + 1, type: 'progress', payload });
    };
    /** For one text: what there is of it takes the place of what there was. */
    const speak = () => {
      const place = events.length;
      const event = { run_id: run.id, sequence: place + 1, type: 'message' } as const;
      return (text: string) => {
        events[place] = { ...event, payload: { itemId: `${place}`, text } };
      };
    };
    /** Waits for the author, who may take longer than the service lasts. */
    const hear = async (asked: AskedQuestion): Promise<string> => {
      delete stored.resumedAfter;
      works.save(work);
      const answers = await new Promise<unknown>((answer) => {
        atWork.set(run.id, { stop, question: { asked, answer } });
        signal.addEventListener('abort', answer);
      });
      signal.throwIfAborted();
      asked.answer = answerInWords(asked, answers);
      // What the author has decided is to be read in the conversation, too.
      const { requestId: activityId, question, answer } = asked;
      const step = { intent: INTENTS.ask_author, targets: [`${question} ${answer}`], activityId };
      tell({ action: 'activity', ...step, status: 'done' });
      works.save(work);
      return asked.answer;
    };
    const ask = (input: JsonRecord) => {
      const asked = toQuestion(input);
      stored.asked = [...(stored.asked ?? []), asked];
      return hear(asked);
    };
    const { files: filesBefore } = work.revision;
    let roundBegan = work.revision;
    let messages = briefing(work, conversation, stored);
    const thinkOnce = () => readThought(think(messages, signal), speak());
    /** Whoever has begun may be at work all night: its author does not look on, and cannot send it again. */
    const thinkOn = async (): Promise<Thought> => {
      for (let tries = 1; events.length > 0 && tries < MOST_TRIES; tries += 1) {
        try {
          return await thinkOnce();
        } catch (error) {
          if (!PASSING.test(messageOf(error))) throw error;
          await pause(ASK_AGAIN_MS, undefined, { signal });
        }
      }
      return thinkOnce();
    };
    const thinkAgain = (error: unknown) => {
      const fewer = briefing(work, conversation, stored, { isAnsweredOnly: true });
      if (events.length > 0 || fewer.length === messages.length) throw error;
      messages = fewer;
      return thinkOn();
    };
    try {
      const open = openQuestionOf(stored);
      if (open) {
        await hear(open);
        messages = briefing(work, conversation, stored);
      }
      // Whoever only talks has the word again after the answer, and no chapter that nobody asked for.
      let idleRounds = movesGoal(run.prompt) ? 0 : MOST_IDLE_ROUNDS - 1;
      let written = 0;
      for (let steps = 0; steps < MAX_STEPS; steps += 1) {
        const thought = await thinkOn().catch(thinkAgain);
        const { text, calls } = thought;
        signal.throwIfAborted();
        usage.tokens += countTokens(JSON.stringify(messages)) + countTokens(text);
        messages.push(toMessage(thought));
        const isOver = calls.length === 0;
        if (isOver) {
          idleRounds = work.revision === roundBegan ? idleRounds + 1 : 0;
          if (!goesOn(conversation, idleRounds < MOST_IDLE_ROUNDS)) {
            return finish(run, 'succeeded', { final_answer: text });
          }
        }
        for (const call of calls) {
          const { id: activityId, name: operation, input } = call;
          const intent = INTENTS[operation];
          const targets = textsOf([input.path ?? input.url ?? input.question]);
          const activity = { action: 'activity', intent, operation, targets, activityId };
          const isQuestion = operation === 'ask_author';
          // A question shows by itself while it is open.
          if (!isQuestion) tell({ ...activity, status: 'running' });
          const content = await (isQuestion ? ask(input) : callTool(work, conversation, call));
          signal.throwIfAborted();
          if (!isQuestion) tell({ ...activity, status: 'done' });
          messages.push({ role: 'tool', tool_call_id: activityId, content });
          written += textOf(input.content)?.length ?? 0;
        }
        if (isOver || (written > MOST_WRITTEN && pursuedGoalOf(conversation))) {
          // What was written stands in the files, and the next round reads there what it needs.
          messages = briefing(work, conversation, stored);
          if (isOver) {
            messages.push(toMessage(thought), { role: 'user', content: NEXT_ROUND });
            roundBegan = work.revision;
          }
          written = 0;
          steps = 0;
        }
        works.save(work);
      }
      finish(run, 'failed', { failure_message: '任务步骤太多，已停下。' });
    } catch (error) {
      if (signal.aborted) finish(run, 'cancelled');
      else finish(run, 'failed', { failure_message: messageOf(error) });
    } finally {
      pauseGoal(conversation);
      stored.points = pointsOf(usage);
      stored.summary = summarizeRun(run, filesBefore, work.revision.files);
      chargeRun(account, usage);
      store.save();
      await publishRecords(work);
      works.save(work);
    }
  };

  /** Nobody waits for the end. When the disk takes nothing more, the work shows it at the next request. */
  const begin = (...run: Parameters<typeof carryOut>) => {
    carryOut(...run).catch((error) => console.error(error));
  };

  /** A run goes on where an ended service left it; one that got nowhere since then is given up. */
  const resume = (work: CloudWork, stored: StoredRun) => {
    const account = store.state.accounts.find(({ user }) => user.id === work.owner);
    const conversation = work.conversations.find(({ id }) => id === stored.conversationId);
    if (!account || !conversation || stored.resumedAfter === stored.events.length) {
      finish(stored.run, 'failed', { failure_message: '任务几次中断，没有完成，请重新发送。' });
      return;
    }
    stored.resumedAfter = stored.events.length;
    begin(account, work, conversation, stored);
  };
  for (const work of works.all()) {
    const left = work.runs.filter(({ run }) => run.status === 'running');
    for (const stored of left) resume(work, stored);
    if (left.length > 0) works.save(work);
  }

  return {
    start(
      account: Account,
      work: CloudWork,
      conversation: CloudConversation,
      { key, prompt, expertName, model }: RunRequest,
    ): CloudRun {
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
      const stored: StoredRun = {
        conversationId: conversation.id,
        run,
        events: [],
        points: 0,
        ...(model && { model }),
      };
      work.runs.push(stored);
      works.save(work);
      begin(account, work, conversation, stored);
      return run;
    },
    stop: (runId: string) => atWork.get(runId)?.stop.abort(),
    questionOf(runId: string) {
      const asked = atWork.get(runId)?.question?.asked;
      if (!asked) return null;
      const { requestId, ...question } = asked;
      return { runId, requestId, allowFreeform: true, questions: [question] };
    },
    answer(runId: string, requestId: string, answers: unknown): boolean {
      const work = atWork.get(runId);
      if (work?.question?.asked.requestId !== requestId) return false;
      work.question.answer(answers);
      delete work.question;
      return true;
    },
  };
}

export type Runner = ReturnType<typeof createRunner>;

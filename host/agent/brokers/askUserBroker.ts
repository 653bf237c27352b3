import { mkdir } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { isRecord, type JsonRecord, textOf } from '../../../shared/jsonValues';
import type {
  AskUserQuestion,
  QuestionAnswer,
  RunEventOf,
  Untimed,
} from '../../../shared/records/runEvent';
import { afterAwake } from '../../afterAwake';
import { note } from '../../devLog';
import { readJsonFile, writeJsonFileAtomically } from '../../disk/jsonFiles';
import {
  cleanAnswers,
  cleanQuestions,
  problemWith,
  resolveQuestionTimeoutMs,
} from './askUserQuestions';
import { requestsFolder, responsesFolder } from './fileQueue';
import {
  hostsFolder,
  keepHostMarker,
  listJson,
  ownerOf,
  removeFile,
  sweepQueue,
} from './hostMarkers';

type QuestionEvent = Untimed<RunEventOf<'ask-user' | 'ask-user-answer' | 'ask-user-timeout'>>;

export interface AskUserBrokerInput {
  readonly brokerRoot: string;
  readonly runId: string;
  /** Stores an event of the run, with its time, and tells the pages. */
  recordParentEvent(event: QuestionEvent): Promise<unknown>;
}

export interface AskUserBroker {
  /** Whether this question was the one that waited. */
  answer(requestId: string, answers: readonly QuestionAnswer[]): boolean;
  stop(): Promise<void>;
}

/** How the wait for the author ended; unless the run stops, the agent is told in this form. */
type Outcome =
  | { readonly status: 'answered'; readonly requestId: string; readonly answers: unknown }
  | { readonly status: 'timeout' | 'cancelled'; readonly message: string };

const POLL_INTERVAL_MS = 250;

const BUSY = {
  status: 'error',
  error: 'ask_user_busy',
  message: 'Another question is already waiting for the user.',
};
const TIMEOUT: Outcome = {
  status: 'timeout',
  message: 'The user did not answer within the wait limit.',
};
const CANCELLED: Outcome = {
  status: 'cancelled',
  message: 'The run stopped before the user answered.',
};

/**
 * Brings the agent's questions to the author and the answers back, one card at a time, for as long as
 * a turn lasts.
 */
export function startAskUserToolBroker(input: AskUserBrokerInput): AskUserBroker {
  const { brokerRoot, runId, recordParentEvent } = input;
  const requests = requestsFolder(brokerRoot);
  const responses = responsesFolder(brokerRoot);
  const ending = new AbortController();
  const handled = new Set<string>();
  const foreign = new Set<string>();
  const atWork = new Map<string, Promise<void>>();
  /** How each wait ended. On a full disk the agent hears of it later, but nobody is asked twice. */
  const outcomes = new Map<string, Outcome>();
  let waiting: { readonly requestId: string; end(outcome: Outcome): void } | undefined;

  const log = (message: string, data: object) =>
    note({ scope: 'agent.askUser', message, runId, data });

  const respond = (requestId: string, response: object) =>
    writeJsonFileAtomically(join(responses, `${requestId}.json`), response);

  /** Answer, time-out and stop race for this: only the first of them counts. */
  const endWait = (requestId: string, outcome: Outcome): boolean => {
    if (waiting?.requestId !== requestId) return false;
    const { end } = waiting;
    waiting = undefined;
    end(outcome);
    return true;
  };

  async function askAuthor(
    requestId: string,
    questions: readonly AskUserQuestion[],
    { allowFreeform, timeoutMs }: JsonRecord,
  ): Promise<Outcome> {
    // The wait begins before the pages hear of it: the author may answer at once.
    const outcome = new Promise<Outcome>((end) => {
      waiting = { requestId, end };
    });
    let forgetWait = () => {};
    try {
      await recordParentEvent({
        type: 'ask-user',
        requestId,
        questions,
        allowFreeform: allowFreeform !== false,
      });
      const optionCounts = questions.map(({ options }) => options.length);
      log('question.published', { requestId, questions: questions.length, optionCounts });
      forgetWait = afterAwake(resolveQuestionTimeoutMs(timeoutMs), () =>
        endWait(requestId, TIMEOUT),
      );
      return await outcome;
    } finally {
      forgetWait();
      endWait(requestId, CANCELLED);
    }
  }

  async function recordOutcome(
    requestId: string,
    questions: readonly AskUserQuestion[],
    outcome: Outcome,
  ): Promise<void> {
    if (outcome.status === 'answered') {
      const answers = cleanAnswers(outcome.answers, questions);
      if (answers.length === 0) return;
      await recordParentEvent({ type: 'ask-user-answer', requestId, answers });
      log('answer.published', { requestId, via: answers.map(({ answer }) => answer.via) });
      return;
    }
    if (outcome.status === 'timeout') {
      await recordParentEvent({ type: 'ask-user-timeout', requestId });
      log('question.expired', { requestId });
    }
    log('question.unanswered', { requestId, status: outcome.status });
  }

  async function replyTo(requestId: string, request: JsonRecord): Promise<void> {
    const known = outcomes.get(requestId);
    if (known) return respond(requestId, known);
    if (waiting) return respond(requestId, BUSY);
    const questions = cleanQuestions(request);
    const message = problemWith(questions);
    if (message) return respond(requestId, { status: 'error', error: 'invalid_options', message });
    const outcome = await askAuthor(requestId, questions, request);
    outcomes.set(requestId, outcome);
    await recordOutcome(requestId, questions, outcome);
    if (!ending.signal.aborted) await respond(requestId, outcome);
  }

  async function handle(name: string): Promise<void> {
    const path = join(requests, name);
    const request = await readJsonFile(path);
    if (!isRecord(request) || ending.signal.aborted) return;
    const owner = textOf(request.runId);
    if (owner !== runId) {
      if (!foreign.has(name)) log('request.skipped', { file: name, owner, runId });
      foreign.add(name);
      return;
    }
    const requestId = textOf(request.requestId) ?? basename(name, '.json');
    if (handled.has(requestId)) return;
    handled.add(requestId);
    try {
      await replyTo(requestId, request);
    } catch (error) {
      // The agent still waits: the next look takes the question up again.
      handled.delete(requestId);
      throw error;
    }
    await removeFile(path);
  }

  async function watch(): Promise<void> {
    const folders = [requests, responses, hostsFolder(brokerRoot)];
    await Promise.all(folders.map((folder) => mkdir(folder, { recursive: true })));
    await sweepQueue(brokerRoot, runId, log);
    const removeMarker = await keepHostMarker(brokerRoot, runId);
    log('host.listening', { runId, brokerRoot });
    while (!ending.signal.aborted) {
      for (const name of await listJson(requests)) {
        if (atWork.has(name)) continue;
        const work = handle(name).catch((error) => log('request.failed', { reason: `${error}` }));
        atWork.set(
          name,
          work.finally(() => atWork.delete(name)),
        );
      }
      await pause(POLL_INTERVAL_MS, undefined, { signal: ending.signal }).catch(() => {});
    }
    await Promise.all(atWork.values());
    for (const name of await listJson(requests)) {
      const path = join(requests, name);
      if ((await ownerOf(path)) === runId) await removeFile(path);
    }
    await removeMarker();
    log('host.stopped', { runId });
  }

  const watching = watch().catch((error) => log('host.failed', { reason: `${error}` }));
  return {
    answer: (requestId, answers) => endWait(requestId, { status: 'answered', requestId, answers }),
    stop: async () => {
      ending.abort();
      if (waiting) endWait(waiting.requestId, CANCELLED);
      await watching;
    },
  };
}

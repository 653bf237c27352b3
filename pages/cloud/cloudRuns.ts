/*
 * Starts runs on the service, follows them to their end, stops them and passes on answers to their
 * questions. `startAgentRun` checks the input, submits it, then polls snapshots and publishes what
 * is new until the run has ended. The module's collections link calls that arrive separately: a
 * stop or an answer finds the service's id by the page's run id, and a stop that comes before that
 * id is known is kept until the run is accepted. `startAgentRun` fails with a `CloudRunError`,
 * whose flags tell whether the service took the run.
 */
import { isCloudId } from '../../shared/isCloudId';
import { messageOf } from '../../shared/messageOf';
import type {
  AgentRunInput,
  AnswerReception,
  RunArtifact,
  RunCancellation,
  RunReference,
} from '../../shared/records/run';
import type { QuestionAnswer } from '../../shared/records/runEvent';
import { cloudId, parseCloudId } from './cloudIds';
import { cloudRunContent, cloudRunEvents, repliedAt, withReferences } from './cloudMessages';
import { currentRevision, isTerminalCloudRunStatus } from './cloudRecords';
import { cloudRequest, isRefusal, statusOf } from './cloudRequests';
import { CloudRunError, publishCloudRunEvent } from './cloudRunState';
import { readSnapshot, resolveCloudId } from './cloudSnapshots';
import {
  type CloudRunSubmission,
  forgetSubmission,
  pendingKey,
  prepareSubmission,
  whileUnderWay,
} from './pendingSubmission';

const POLL_MS = 2000;
const TITLE_LENGTH = 40;

/** By the id that the page gave a run, its id on the service; empty while nobody knows it. */
const cloudIdsByClientRunId = new Map<string, string>();
/** Questions that were answered in this page. */
const answeredHere = new Set<string>();
/** Runs that are to be stopped as soon as the service has taken them. */
const stopsToSend = new Set<string>();

const now = () => new Date().toISOString();

const runPath = (id: string, action: string) =>
  `/api/writing/runs/${encodeURIComponent(id)}/${action}`;

const sendStop = (id: string) => cloudRequest(runPath(id, 'cancel'), 'POST', {});

async function promptOf({ projectId, conversationId, instruction, references }: AgentRunInput) {
  if (references.length === 0) return instruction;
  const revision = currentRevision(await readSnapshot(projectId, conversationId));
  // Without a revision the set is empty, so any reference that is not a guess is turned down
  // below.
  const known = new Set(revision?.artifacts.map(({ path }) => path));
  const isKnown = ({ path = '' }: RunReference) => known.has(path);
  // With only `a.md` known, a guessed `b.md` is silently dropped, while a `c.md` that is no guess
  // stays in and makes the next line throw.
  const meant = references.filter((reference) => isKnown(reference) || !reference.isGuess);
  if (!meant.every(isKnown)) throw new Error('引用必须是当前云项目内的文件');
  return withReferences(
    instruction,
    meant.map(({ path = '' }) => path),
  );
}

async function submissionOf(input: AgentRunInput): Promise<CloudRunSubmission> {
  const { conversationId, clientRunId, model, writingModel, imageModel } = input;
  const projectId = (await resolveCloudId(input.projectId)).id;
  // Refused before anything is submitted, so the failure is reported as neither accepted nor
  // unknown.
  if (input.localExpertId || input.references.some(({ kind }) => kind !== 'file')) {
    throw new Error('云项目暂不支持本机专家或本机附件，请移除后发送');
  }
  if (!conversationId || !clientRunId) throw new Error('云任务缺少对话或请求标识');
  return {
    projectId,
    conversationId: (await resolveCloudId(conversationId)).id,
    key: isCloudId(clientRunId) ? parseCloudId(clientRunId).id : clientRunId,
    prompt: await promptOf(input),
    ...(model && { agentAlias: model }),
    ...(writingModel && { modelAlias: writingModel }),
    ...(imageModel && { imageModelAlias: imageModel }),
    expertId: input.expertId ?? null,
  };
}

interface Accepted {
  readonly id?: string;
  readonly status?: string;
}

async function submit(owner: string, wanted: CloudRunSubmission): Promise<Accepted> {
  const pending = pendingKey(owner, wanted.projectId, wanted.conversationId);
  // What is sent is the submission handed back here, not `wanted` itself.
  const submission = prepareSubmission(pending, wanted);
  return whileUnderWay(pending, async () => {
    try {
      const answer = await cloudRequest<Accepted>('/api/writing/runs', 'POST', submission);
      forgetSubmission(pending);
      return answer;
    } catch (error) {
      // A refusal such as 409 settles the matter, and the submission is forgotten. After a 503, a
      // 408 or an error without a status the service may have taken it, so it is kept and the
      // error says that the outcome is unknown.
      if (isRefusal(error)) forgetSubmission(pending);
      const isUnknown = !isRefusal(error);
      throw new CloudRunError(messageOf(error), false, isUnknown);
    }
  });
}

const artifactOf = (
  runId: string,
  title: string,
  rest: Pick<RunArtifact, 'content' | 'createdAt' | 'events'>,
): RunArtifact => ({
  id: runId,
  runId,
  title: title.slice(0, TITLE_LENGTH),
  kind: 'writing',
  source: 'codex',
  ...rest,
});

/** A question whose answer never came is asked again; a refusal ends it. */
async function readPatiently(input: AgentRunInput) {
  for (;;) {
    try {
      return await readSnapshot(input.projectId, input.conversationId);
    } catch (error) {
      // A 503 or 408 leads to another try after the pause, with no limit on their number. A 404 is
      // thrown, and so is an error that carries no status.
      if (isRefusal(error) || statusOf(error) === undefined) throw error;
      await new Promise((resolve) => setTimeout(resolve, POLL_MS));
    }
  }
}

/** Tells of a run what is new, until it has ended. */
async function follow(input: AgentRunInput, owner: string, id: string): Promise<RunArtifact> {
  const { clientRunId: runId = '' } = input;
  // Each poll yields the run's events from the start again; their JSON text serves as identity, so
  // one already told is not published twice.
  const told = new Set<string>();
  let contentBefore: string | undefined;
  let askedBefore: string | undefined;
  for (;;) {
    const snapshot = await readPatiently(input);
    const run = snapshot.runs.find((candidate) => candidate.id === id);
    if (!run) throw new Error('云任务暂不可见，请重新打开对话确认状态');
    const { created_at: at } = run;
    const events = cloudRunEvents(snapshot, run);
    for (const event of events) {
      const text = JSON.stringify(event);
      if (!told.has(text)) publishCloudRunEvent({ runId, event });
      told.add(text);
    }
    const { pendingAsk: ask } = snapshot;
    const asked = ask?.runId === id ? ask.requestId : undefined;
    // A question seen at the last poll has gone, and not through an answer from this page. If `q1`
    // was pending and the snapshot now has none, a timeout for `q1` is published.
    if (askedBefore && askedBefore !== asked && !answeredHere.has(askedBefore)) {
      const event = { type: 'ask-user-timeout', at: now(), requestId: askedBefore } as const;
      publishCloudRunEvent({ runId, event });
    }
    askedBefore = asked;
    const content = cloudRunContent(snapshot, run);
    // The event carries the whole text so far, not just the addition, and is sent only when that
    // text has changed.
    if (content !== contentBefore) {
      const event = { type: 'assistant-snapshot', at, messageId: id, content } as const;
      publishCloudRunEvent({ runId, event });
    }
    contentBefore = content;
    // Stands after the publishing above, so that the last events and the failure text still reach
    // listeners. A cancelled run does not throw: it yields an artifact like one that succeeded.
    if (run.status === 'failed') throw new Error(run.failure_message || '云任务执行失败');
    if (isTerminalCloudRunStatus(run.status)) {
      // The artifact bears the service's id in wrapped form, whereas the events were published
      // under the page's own run id.
      return artifactOf(cloudId(owner, id), run.prompt, {
        content,
        createdAt: repliedAt(run),
        events,
      });
    }
    await new Promise((resolve) => setTimeout(resolve, POLL_MS));
  }
}

async function carryOut(input: AgentRunInput): Promise<RunArtifact> {
  const { clientRunId = '', instruction } = input;
  const submission = await submissionOf(input);
  const { owner } = parseCloudId(input.projectId);
  const { id, status } = await submit(owner, submission);
  // Neither a run nor a status came back, so there is nothing to follow and the outcome is
  // reported as unknown.
  if (!id && !status) {
    throw new CloudRunError('云端目标状态已更新，请重新打开对话查看', false, true);
  }
  // A status without an id concerns a goal and no run. The artifact is made on the spot, with the
  // submission's key in its id, for example `cloud:u1:goal:k7`.
  if (!id) {
    return artifactOf(`cloud:${owner}:goal:${submission.key}`, instruction, {
      content: status === 'completed' ? '目标已完成。' : '目标状态已更新。',
      createdAt: now(),
      events: [],
    });
  }
  // From here on, stopping and answering by the page's run id reach the run on the service.
  cloudIdsByClientRunId.set(clientRunId, cloudId(owner, id));
  try {
    // Following goes on after the stop is sent: the run's end is taken from the service, not
    // assumed.
    if (stopsToSend.has(clientRunId)) await sendStop(id);
    return await follow(input, owner, id);
  } catch (error) {
    // The service has given an id, so whatever fails from here on is reported as accepted: the run
    // may still be going.
    throw new CloudRunError(messageOf(error), true, false);
  }
}

/** Has the service do what a message asks for, and answers once that has ended. */
export async function startAgentRun(input: AgentRunInput): Promise<RunArtifact> {
  const { clientRunId = '' } = input;
  // The empty string means "being submitted". It differs from a missing entry, which stands for a
  // run that this page is not carrying out.
  cloudIdsByClientRunId.set(clientRunId, '');
  try {
    return await carryOut(input);
  } catch (error) {
    // An error from `submit` or `follow` already has its flags and must keep them. Anything else
    // failed before submission, hence false for both.
    throw error instanceof CloudRunError
      ? error
      : new CloudRunError(messageOf(error), false, false);
  } finally {
    cloudIdsByClientRunId.delete(clientRunId);
    stopsToSend.delete(clientRunId);
  }
}

export async function cancelAgentRun(runId: string): Promise<RunCancellation> {
  const known = cloudIdsByClientRunId.get(runId);
  // `||` passes over both the empty and the missing entry and falls back to the id given; only the
  // strict comparison below tells the two apart.
  const { id } = await resolveCloudId(known || runId);
  if (known === '') {
    // There is no service id to stop yet. `carryOut` looks here once it has one, and until then
    // the answer is `cancelled: false`.
    stopsToSend.add(runId);
    return { cancelled: false, runId, reason: '任务正在提交，受理后将停止' };
  }
  await sendStop(id);
  return { cancelled: true, runId };
}

export async function answerAskUserQuestion(
  runId: string,
  requestId: string,
  answers: readonly QuestionAnswer[],
): Promise<AnswerReception> {
  const { id } = await resolveCloudId(cloudIdsByClientRunId.get(runId) || runId);
  const { accepted } = await cloudRequest<{ readonly accepted: boolean }>(
    runPath(id, 'answer'),
    'POST',
    { requestId, answers },
  );
  // Keeps `follow` from reporting a timeout when the answered question is gone from a later
  // snapshot.
  if (accepted) answeredHere.add(requestId);
  // An answer that the service did not accept is told to the listeners as a timeout of the
  // question.
  const event = accepted
    ? ({ type: 'ask-user-answer', at: now(), requestId, answers } as const)
    : ({ type: 'ask-user-timeout', at: now(), requestId } as const);
  publishCloudRunEvent({ runId, event });
  return { accepted, reason: accepted ? 'accepted' : 'already-answered' };
}

import { join } from 'node:path';
import type { ProjectRecord } from '../../../shared/records/project';
import type { RunFailureRecord } from '../../../shared/records/run';
import type { RunEvent } from '../../../shared/records/runEvent';
import {
  conversationFailureFrom,
  describeRunFailure,
  formatFailureContent,
  type RunFailureDescription,
} from '../../../shared/runFailure';
import { desktop } from '../../desktop/port';
import { note } from '../../devLog';
import { writeJsonFileAtomically } from '../../disk/jsonFiles';
import {
  extractProjectSiteBlock,
  stripProjectSiteFragment,
} from '../../projects/archive/replyBlocks';
import { appendConversationMessage } from '../../projects/conversations';
import { runDir } from '../../projects/runRecords';
import { writeInSpareRoom } from '../../projects/spareRoom';
import { projectStateRoot } from '../../projects/stateRoots';
import type { FollowedFiles } from '../../workspace/fileChanges';
import { RunCancelledError } from '../activeRuns';
import { textForAuthor } from '../textForAuthor';
import { applyPendingProjectSiteUpdate } from '../tools/siteTools';
import type { AgentRun } from './agentRun';
import { findChanges, recordFileChange } from './runChanges';
import { buildRunSummary } from './runSummary';
import { RUN_STOP_LOSS_WARNING_PREFIX } from './stopLoss';
import { buildAbortFailureContent } from './stoppedReply';

/** On a full disk one record may fail where the next still finds room. */
async function attempt(run: AgentRun, what: string, write: () => Promise<unknown>): Promise<void> {
  await write().catch((error) =>
    note({
      scope: 'agent.run',
      level: 'error',
      message: `${what} could not be stored.`,
      runId: run.id,
      data: { reason: String(error) },
    }),
  );
}

async function leaveMessage(run: AgentRun, failure: RunFailureRecord, content: string) {
  await attempt(run, 'failure.json', () =>
    writeJsonFileAtomically(join(runDir(run.project, run.id), 'failure.json'), failure),
  );
  // It alone accounts for the files that the run has written, and holds the way back.
  await attempt(run, 'The failure message', () =>
    writeInSpareRoom(() =>
      appendConversationMessage(run.project, run.conversationId, {
        role: 'assistant',
        content,
        expertName: run.input.expertName,
        runId: run.id,
        events: run.events,
        failure,
      }),
    ),
  );
}

/** What the agent had said so far, as the author was reading it. A branch reports on no archive. */
async function saidSoFar({ project, id, active, branch }: AgentRun): Promise<string> {
  const text = active.streamedAssistantText;
  const said = branch ? text : await applyPendingProjectSiteUpdate(project.id, id, text);
  return stripProjectSiteFragment(textForAuthor(said));
}

/** The paths that the run had written already, told once. */
async function recordWrittenFiles(
  run: AgentRun,
  files: FollowedFiles | undefined,
): Promise<readonly string[]> {
  const told = run.events.find((event) => event.type === 'file-change');
  if (told) return told.changes.map(({ path }) => path);
  const found = files && (await findChanges(run, files).catch(() => undefined));
  if (!found) return [];
  await attempt(run, 'The changed files', () => recordFileChange(run, found));
  return found.changes.map(({ path }) => path);
}

async function recordStop(
  run: AgentRun,
  { because }: RunCancelledError,
  files: FollowedFiles | undefined,
): Promise<void> {
  // Who stops an agent often does so for what it is writing over.
  await recordWrittenFiles(run, files);
  const warning = run.events
    .filter((event) => event.type === 'warning')
    .find(({ message }) => message.startsWith(RUN_STOP_LOSS_WARNING_PREFIX));
  const message = warning
    ? '本次运行已按止损阈值终止，未写入后续结果。'
    : (because ?? '用户已终止本次运行，已停止写入后续结果。');
  await attempt(run, 'The warning', () => run.record({ type: 'warning', message }));

  const stopped = buildAbortFailureContent(warning?.message, await saidSoFar(run), because);
  const failure = conversationFailureFrom(run.id, { ...stopped, stage: 'runtime' });
  await leaveMessage(run, failure, stopped.content);
}

/** Why a run failed, in words that give away no path of this machine. */
export const describeFailure = (
  { id, folderPath }: ProjectRecord,
  error: unknown,
  events?: readonly RunEvent[],
): RunFailureDescription => {
  const paths = (['userData', 'home'] as const).map((name) => desktop.app.getPath(name));
  const localRoots = [folderPath, projectStateRoot(id), ...paths];
  return describeRunFailure({ error, events, localRoots });
};

async function recordFailure(
  run: AgentRun,
  error: unknown,
  files: FollowedFiles | undefined,
): Promise<void> {
  const description = describeFailure(run.project, error, run.events);
  const failure = conversationFailureFrom(run.id, description);
  const writtenFiles = await recordWrittenFiles(run, files);
  await attempt(run, 'summary.json', () =>
    writeJsonFileAtomically(
      join(runDir(run.project, run.id), 'summary.json'),
      buildRunSummary(run.id, run.events, true),
    ),
  );
  // What a run that failed had to say of the archive is not stored.
  const { content } = extractProjectSiteBlock(run.active.streamedAssistantText);
  const unfinishedReply = stripProjectSiteFragment(textForAuthor(content));
  await leaveMessage(
    run,
    failure,
    formatFailureContent({ ...failure, writtenFiles, unfinishedReply }),
  );
}

/**
 * Leaves a readable end of a run that failed or was stopped. Without it the conversation would show
 * nothing but the author's own message.
 */
export const recordBadEnd = (
  run: AgentRun,
  error: unknown,
  files: FollowedFiles | undefined,
): Promise<void> =>
  error instanceof RunCancelledError
    ? recordStop(run, error, files)
    : recordFailure(run, error, files);

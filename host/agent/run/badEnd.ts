import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import type { ProjectFileChange } from '../../../shared/records/file';
import type { RunFailureRecord } from '../../../shared/records/run';
import {
  conversationFailureFrom,
  describeRunFailure,
  formatFailureContent,
} from '../../../shared/runFailure';
import { desktop } from '../../desktop/port';
import { note } from '../../devLog';
import { writeJsonFile } from '../../jsonFiles';
import { stripProjectSiteFragment } from '../../projects/archive/replyBlocks';
import { applyPendingProjectSiteUpdate } from '../../projects/archive/siteTools';
import { appendConversationMessage } from '../../projects/conversations';
import { runDir } from '../../projects/runRecords';
import { projectStateRoot } from '../../projects/stateRoots';
import { detectProjectFileChanges } from '../../workspace/fileChanges';
import type { ProjectFileSnapshot } from '../../workspace/snapshots';
import { RunCancelledError } from '../activeRuns';
import type { AgentRun } from './agentRun';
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
    writeJsonFile(join(runDir(run.project, run.id), 'failure.json'), failure),
  );
  await attempt(run, 'The failure message', () =>
    appendConversationMessage(run.project, run.conversationId, {
      type: 'message',
      id: randomUUID(),
      role: 'assistant',
      createdAt: new Date().toISOString(),
      content,
      runId: run.id,
      events: run.events,
      failure,
    }),
  );
}

async function recordStop(run: AgentRun): Promise<void> {
  const warning = run.events
    .filter((event) => event.type === 'warning')
    .find(({ message }) => message.startsWith(RUN_STOP_LOSS_WARNING_PREFIX));
  const message = warning
    ? '本次运行已按止损阈值终止，未写入后续结果。'
    : '用户已终止本次运行，已停止写入后续结果。';
  await attempt(run, 'The warning', () => run.record({ type: 'warning', message }));

  const said = await applyPendingProjectSiteUpdate(
    run.project.id,
    run.id,
    run.active.streamedAssistantText,
  );
  const stopped = buildAbortFailureContent(warning?.message, stripProjectSiteFragment(said));
  const failure = conversationFailureFrom(run.id, { ...stopped, stage: 'runtime' });
  await leaveMessage(run, failure, stopped.content);
}

/** The files that the run had written already, told once. */
async function recordWrittenFiles(
  run: AgentRun,
  before: ProjectFileSnapshot | undefined,
): Promise<readonly ProjectFileChange[]> {
  const told = run.events.find((event) => event.type === 'file-change');
  if (told || !before) return told?.changes ?? [];
  const changes = await detectProjectFileChanges(run.project, before).catch(() => []);
  if (changes.length > 0) {
    await attempt(run, 'The changed files', () => run.record({ type: 'file-change', changes }));
  }
  return changes;
}

async function recordFailure(
  run: AgentRun,
  error: unknown,
  before: ProjectFileSnapshot | undefined,
): Promise<void> {
  const { folderPath } = run.project;
  const localRoots = [
    folderPath,
    projectStateRoot(run.project.id),
    desktop.app.getPath('userData'),
    desktop.app.getPath('home'),
  ];
  const description = describeRunFailure({ error, events: run.events, localRoots });
  const failure = conversationFailureFrom(run.id, description);
  const changes = await recordWrittenFiles(run, before);
  await attempt(run, 'summary.json', () =>
    writeJsonFile(
      join(runDir(run.project, run.id), 'summary.json'),
      buildRunSummary(run.id, run.events, true),
    ),
  );
  const writtenFiles = changes.map(({ path }) => path);
  await leaveMessage(run, failure, formatFailureContent({ ...failure, writtenFiles }));
}

/**
 * Leaves a readable end of a run that failed or was stopped. Without it the conversation would show
 * nothing but the author's own message.
 */
export const recordBadEnd = (
  run: AgentRun,
  error: unknown,
  before: ProjectFileSnapshot | undefined,
): Promise<void> =>
  error instanceof RunCancelledError ? recordStop(run) : recordFailure(run, error, before);

import type { ProjectFileChange } from '../../../shared/records/file';
import type { RunEvent } from '../../../shared/records/runEvent';
import { noteRunTexts } from '../../workspace/authorChanges';
import { listFiles } from '../../workspace/fileListing';
import type { ActiveAgentRun } from '../activeRuns';
import type { AgentRun } from './agentRun';
import { hasOverlappingRootRunWindow } from './runWindows';

/** Steps in which files change; those of a helper lie within the call that it works for. */
const WRITERS: ReadonlySet<string | undefined> = new Set([
  'exec',
  'apply_patch',
  'image_generate',
  'quenda_subagent_run',
]);
/** What a command begins so goes on writing once it is over itself. */
const GOES_ON = /\b(?:setsid|start-process|popen)\b/i;

/** The agent program tells of the end of a step a moment after it has asked the model again. */
const NOTICE_MS = 250;

/** When the last step of a run that may write files was over. */
function endOfWriting(events: readonly RunEvent[]): number {
  const ends = new Map<string, number>();
  for (const event of events) {
    if (event.type !== 'model-trace') continue;
    for (const { id, at = event.at, toolName, status, input = '' } of event.items) {
      if (!WRITERS.has(toolName)) continue;
      const isAtWork = status === 'pending' || (toolName === 'exec' && GOES_ON.test(input));
      // The time of a file is rounded up.
      ends.set(id, isAtWork ? Number.POSITIVE_INFINITY : Date.parse(at) + 1);
    }
  }
  return Math.max(0, ...ends.values());
}

/**
 * Notes what has been written since the last look and after the run's own steps: the author may correct a chapter in
 * another program while the agent has it in hand, and the next step would hide when that was.
 */
export async function lookForOtherWriters(
  { project, events, active }: Pick<AgentRun, 'project' | 'events' | 'active'>,
  isAfterStep = false,
): Promise<void> {
  const {
    lookedAt = 0,
    isStepTold = true,
    seen,
    paths = new Set<string>(),
    changed = new Map<string, boolean>(),
  } = active.otherWriters ?? {};
  const present = Date.now();
  const files = await listFiles(project.id, '', false, true).catch(() => undefined);
  if (!files) return;
  const end = endOfWriting(events);
  const isFromStep = (at: number) =>
    isAfterStep ||
    // A synchronised file has the time of the other computer, and a moved one its old one.
    end >= (at >= lookedAt && at <= present ? at : lookedAt + (isStepTold ? 0 : NOTICE_MS));
  const note = (path: string, isOwn: boolean) =>
    changed.set(path, isOwn || changed.get(path) === true);

  const ofOthers: string[] = [];
  const writtenAgain: string[] = [];
  const now = new Map(files.map(({ path, size, updatedAt }) => [path, `${updatedAt} ${size}`]));
  for (const { path, updatedAt } of files) {
    if (!seen || seen.get(path) === now.get(path)) continue;
    const isOwn = isFromStep(Date.parse(updatedAt));
    if (!isOwn) {
      paths.add(path);
      ofOthers.push(path);
    } else if (changed.has(path)) writtenAgain.push(path);
    note(path, isOwn);
  }
  for (const path of seen?.keys() ?? []) if (!now.has(path)) note(path, isFromStep(0));
  if (!active.hasHelpers && !hasOverlappingRootRunWindow(project.id, active.runId)) {
    // An undo goes back to what they wrote, where the run has written over it.
    await noteRunTexts(project, { runId: 'another program' }, ofOthers);
    await noteRunTexts(project, { runId: active.runId, isGuess: true }, writtenAgain);
  }
  active.otherWriters = { lookedAt: present, isStepTold: !isAfterStep, seen: now, paths, changed };
}

/** The files that others alone have changed, as far as anybody can tell: no step of the run was at work meanwhile. */
export function pathsOfOtherPrograms({
  otherWriters,
  hasHelpers,
}: ActiveAgentRun): ReadonlySet<string> {
  const changed = hasHelpers ? [] : [...(otherWriters?.changed ?? [])];
  return new Set(changed.flatMap(([path, isOwn]) => (isOwn ? [] : path)));
}

/** Marks the changes of files to which others have written as well, unseen by the agent. */
export function markOtherWriters(
  { otherWriters }: ActiveAgentRun,
  changes: readonly ProjectFileChange[],
): readonly ProjectFileChange[] {
  const others = otherWriters?.paths;
  return changes.map((change) =>
    others?.has(change.path) ? { ...change, isPartlyUnseen: true as const } : change,
  );
}

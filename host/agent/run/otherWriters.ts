import type { ProjectFileChange } from '../../../shared/records/file';
import type { RunEvent } from '../../../shared/records/runEvent';
import { listFiles } from '../../workspace/fileListing';
import type { AgentRun } from './agentRun';

/** Steps in which files change; those of a helper lie within the call that it works for. */
const WRITERS: ReadonlySet<string | undefined> = new Set([
  'exec',
  'apply_patch',
  'quenda_subagent_run',
]);

/** The agent program tells of a step a moment after it has begun. */
const NOTICE_MS = 250;

/** When each step of a run that may write files began, and when it was over. */
function writingTimes(events: readonly RunEvent[]): readonly (readonly [number, number])[] {
  const times = new Map<string, [number, number]>();
  for (const event of events) {
    if (event.type !== 'model-trace') continue;
    for (const { id, at = event.at, toolName, status } of event.items) {
      if (!WRITERS.has(toolName)) continue;
      const time = Date.parse(at);
      const [begun] = times.get(id) ?? [time - NOTICE_MS];
      times.set(id, [begun, status === 'pending' ? Number.POSITIVE_INFINITY : time]);
    }
  }
  return [...times.values()];
}

/**
 * Notes what has been written beside the run's own steps since the last look: the author may correct a chapter in
 * another program while the agent has it in hand, and the next step would hide when that was.
 */
export async function lookForOtherWriters({
  project,
  events,
  active,
}: Pick<AgentRun, 'project' | 'events' | 'active'>): Promise<void> {
  const start = Date.parse(events[0]?.at ?? '') || Date.now();
  const { seen, paths = new Set<string>() } = active.otherWriters ?? {};
  const times = writingTimes(events);
  const now = new Map<string, string>();
  for (const { path, updatedAt } of await listFiles(project.id, '', false, true).catch(() => [])) {
    now.set(path, updatedAt);
    const at = Date.parse(updatedAt);
    if (at < start || seen?.get(path) === updatedAt) continue;
    if (!times.some(([begun, ended]) => at >= begun && at <= ended)) paths.add(path);
  }
  active.otherWriters = { seen: now, paths };
}

/** Marks the changes of files to which others have written as well, unseen by the agent. */
export async function markOtherWriters(
  run: Pick<AgentRun, 'project' | 'events' | 'active'>,
  changes: readonly ProjectFileChange[],
): Promise<readonly ProjectFileChange[]> {
  if (changes.length === 0) return changes;
  await lookForOtherWriters(run);
  const others = run.active.otherWriters?.paths;
  return changes.map((change) =>
    others?.has(change.path) ? { ...change, isPartlyUnseen: true as const } : change,
  );
}

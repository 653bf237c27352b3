import { listFiles } from '../../workspace/fileListing';
import { type AgentRun, rootRunOf } from './agentRun';
import { hasOverlappingRootRunWindow } from './runWindows';

/** The agent program tells of a command a moment after it has begun. */
const NOTICE_MS = 250;

/**
 * The files that changed while a command of the run was at work. The command itself need not name them: it
 * may be a script, or say "*.md". Nobody asks for them but other runs in the same folder.
 */
export async function changedMeanwhile(
  run: Pick<AgentRun, 'id' | 'branch' | 'project'>,
  since: number,
): Promise<readonly string[]> {
  const { project } = run;
  if (!hasOverlappingRootRunWindow(project.id, rootRunOf(run))) return [];
  const entries = await listFiles(project.id, '', false, true).catch(() => []);
  return entries.flatMap(({ kind, path, updatedAt }) =>
    kind === 'file' && Date.parse(updatedAt) >= since - NOTICE_MS ? path : [],
  );
}

import { createHash } from 'node:crypto';
import { readFile, stat } from 'node:fs/promises';
import { resolve } from 'node:path';
import { messageOf } from '../../../shared/messageOf';
import type { ProjectFileChange } from '../../../shared/records/file';
import type { ProjectRecord } from '../../../shared/records/project';
import { simplified } from '../../../shared/simplified';
import { readPlainFile } from '../../disk/plainFile';
import { readConversation } from '../../projects/conversations';
import { revertProjectFileChanges } from '../../workspace/revertChanges';
import { ownChangesOf } from '../../workspace/unseenTexts';
import type { GoalRecord } from './goalRecord';
import { resolveVerifierAbsolutePath, sha256File, validateVerifierScript } from './goalVerifier';

/** A goal that is refused stays as it was. */
type Confirmation = { readonly goal: GoalRecord } & (
  | { readonly ok: true }
  | { readonly ok: false; readonly reason: string }
);

/** Freezes what the goal is and how it is judged, once both can stand. Writes nothing. */
export async function confirmGoalSpec(
  { folderPath }: Pick<ProjectRecord, 'folderPath'>,
  goal: GoalRecord,
): Promise<Confirmation> {
  const refuse = (reason: string): Confirmation => ({ ok: false, goal, reason });
  const specPath = resolve(folderPath, goal.spec_path);
  const verifierPath = resolveVerifierAbsolutePath(folderPath, goal.verifier_path);
  const specBytes = await readPlainFile(specPath).catch(() => undefined);
  if (!specBytes) {
    return refuse(`未找到目标规格书 ${goal.spec_path}，请先让 agent 产出规格书。`);
  }
  const spec = specBytes.toString();
  const hasStandard = simplified(spec).includes('验收标准');
  if (!hasStandard) return refuse('规格书缺少「验收标准」一节，不能冻结。');
  const script = await stat(verifierPath).catch(() => undefined);
  if (!script?.isFile()) return refuse(`未找到验收脚本 ${goal.verifier_path}。`);
  try {
    const scriptBytes = await readFile(verifierPath);
    await validateVerifierScript({ projectFolder: folderPath, scriptRelPath: goal.verifier_path });
    return {
      ok: true,
      goal: {
        ...goal,
        spec_hash: createHash('sha256').update(specBytes).digest('hex'),
        verifier_hash: createHash('sha256').update(scriptBytes).digest('hex'),
        verifier_confirmed: scriptBytes.toString(),
        objective_confirmed: spec,
        status: 'executing',
        completion_pending: false,
        idle_rounds: 0,
        updated_at: new Date().toISOString(),
      },
    };
  } catch (error) {
    return refuse(`验收脚本校验不通过：${messageOf(error)}`);
  }
}

const hasHash = async (path: string, hash: string) =>
  hash !== '' && hash === (await sha256File(path).catch(() => undefined));

/** Whether the script that judges a goal is still the one that its author agreed to. */
export const hasAgreedScript = (
  { verifier_path, verifier_hash }: GoalRecord,
  projectFolder: string,
): Promise<boolean> =>
  hasHash(resolveVerifierAbsolutePath(projectFolder, verifier_path), verifier_hash);

export const hasAgreedSpec = (
  { spec_path, spec_hash }: GoalRecord,
  projectFolder: string,
): Promise<boolean> => hasHash(resolve(projectFolder, spec_path), spec_hash);

/**
 * An agent that mends the script which judges it would bring its goal to a halt, and its author would freeze with the
 * next yes what it has made of the script.
 */
export async function bringBackScript(
  { project_id, verifier_path, verifier_confirmed }: GoalRecord,
  changes: readonly ProjectFileChange[],
): Promise<boolean> {
  const change = changes.findLast(({ path }) => path === verifier_path);
  if (!change || !verifier_confirmed) return false;
  const { id, path, status, nextHash, nextContent } = change;
  const action = change.action === 'delete' ? 'delete' : 'modify';
  const { reverted } = await revertProjectFileChanges(project_id, [
    { id, path, status, nextHash, nextContent, action, previousContent: verifier_confirmed },
  ]);
  return reverted.length > 0;
}

/**
 * Whether a goal's files are as its author has agreed to them. A script that the agent alone has changed, in a round
 * that was stopped or ended with its host, is brought back; one that is as no run has left it is the author's.
 */
export async function isAsAgreed(
  { folderPath }: Pick<ProjectRecord, 'folderPath'>,
  goal: GoalRecord,
): Promise<boolean> {
  if (!(await hasAgreedSpec(goal, folderPath))) return false;
  if (await hasAgreedScript(goal, folderPath)) return true;
  const messages = await readConversation(goal.project_id, goal.conversation_id);
  const changes = messages
    .flatMap(({ events = [] }) => events)
    .flatMap((event) => (event.type === 'file-change' ? ownChangesOf(event) : []));
  return bringBackScript(goal, changes);
}

/** Whether the agent has written both files for this goal, and not for one before it. */
export async function hasWrittenFiles(
  { folderPath }: Pick<ProjectRecord, 'folderPath'>,
  goal: GoalRecord,
): Promise<boolean> {
  const timeOf = async (path: string) => (await stat(resolve(folderPath, path))).mtimeMs;
  const times = Promise.all([goal.spec_path, goal.verifier_path].map(timeOf));
  return (await times.catch(() => [0])).every((time) => time > Date.parse(goal.created_at));
}

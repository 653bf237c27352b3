import { createHash } from 'node:crypto';
import { stat } from 'node:fs/promises';
import { resolve } from 'node:path';
import { messageOf } from '../../../shared/messageOf';
import type { ProjectFileChange } from '../../../shared/records/file';
import type { ProjectRecord } from '../../../shared/records/project';
import { simplified } from '../../../shared/simplified';
import { readPlainFile } from '../../disk/plainFile';
import { readConversation } from '../../projects/conversations';
import { ownChangesIn } from '../../workspace/ownChanges';
import { revertProjectFileChanges } from '../../workspace/revertChanges';
import type { GoalRecord } from './goalRecord';
import { validateVerifierScript } from './goalVerifier';
import type { VerifierOutcome } from './judgeRound';

type Work = Pick<ProjectRecord, 'folderPath'>;

const readIn = ({ folderPath }: Work, path: string) =>
  readPlainFile(resolve(folderPath, path)).catch(() => undefined);
const hashOf = (bytes: Buffer | undefined) =>
  bytes ? createHash('sha256').update(bytes).digest('hex') : '';

/** What the script of a goal says of the work. That may be nothing. */
async function askVerifier({ folderPath }: Work, scriptRelPath: string): Promise<VerifierOutcome> {
  const ran = { intact: true, ran: true, failed: false };
  const silent = { done: false, stop: false, metrics: null };
  return validateVerifierScript({ projectFolder: folderPath, scriptRelPath }).then(
    (found) => ({ ...ran, ...found }),
    (error) => ({ ...ran, ...silent, failed: true, reason: messageOf(error) }),
  );
}

/** A goal as its files stand, with what its script finds now. One that is refused stays as it was. */
export interface FrozenGoal {
  readonly goal: GoalRecord;
  readonly verifier: VerifierOutcome;
  readonly refusal?: string;
}

/** Freezes what the goal is and how it is judged, once both can stand. Writes nothing. */
export async function freezeGoal(work: Work, goal: GoalRecord): Promise<FrozenGoal> {
  const { spec_path, verifier_path } = goal;
  const spec = await readIn(work, spec_path);
  const script = await readIn(work, verifier_path);
  const verifier = await askVerifier(work, verifier_path);
  const refuse = (refusal: string): FrozenGoal => ({ goal, verifier, refusal });
  if (!spec) return refuse(`未找到目标规格书 ${spec_path}，请先让 agent 产出规格书。`);
  if (!simplified(spec.toString()).includes('验收标准')) {
    return refuse('规格书缺少「验收标准」一节，不能冻结。');
  }
  if (!script) return refuse(`未找到验收脚本 ${verifier_path}。`);
  if (verifier.failed) return refuse(`验收脚本校验不通过：${verifier.reason}`);
  const frozen: GoalRecord = {
    ...goal,
    spec_hash: hashOf(spec),
    verifier_hash: hashOf(script),
    verifier_confirmed: script.toString(),
    objective_confirmed: spec.toString(),
    idle_rounds: 0,
  };
  return { goal: frozen, verifier };
}

/**
 * An agent that mends the script which judges it would bring its goal to a halt, and its author would freeze with the
 * next yes what it has made of the script.
 */
async function bringBackScript(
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

const isAs = async (work: Work, path: string, hash: string) =>
  hash === hashOf(await readIn(work, path));

/**
 * Whether a goal's files are as its author has agreed to them. A script that the agent alone has changed, in a round
 * that was stopped or ended with its host, is brought back; one that is as no run has left it is the author's.
 */
async function isAsAgreed(work: Work, goal: GoalRecord): Promise<boolean> {
  const { project_id, conversation_id, spec_path, spec_hash, verifier_path, verifier_hash } = goal;
  if (spec_hash !== '' && !(await isAs(work, spec_path, spec_hash))) return false;
  if (verifier_hash === '' || (await isAs(work, verifier_path, verifier_hash))) return true;
  const messages = await readConversation(project_id, conversation_id);
  return bringBackScript(goal, ownChangesIn(messages.flatMap(({ events = [] }) => events)));
}

/**
 * A goal at rest, by what its author has made of its files meanwhile. Until the script has followed a new description,
 * the record names the text that it was written for.
 */
export async function readAnew(
  work: Work,
  goal: GoalRecord,
): Promise<FrozenGoal & { readonly isRewritten: boolean }> {
  const isRewritten = !(await isAsAgreed(work, goal));
  const { goal: anew, ...found } = await freezeGoal(work, goal);
  const { spec_hash } = isRewritten ? goal : anew;
  return { ...found, goal: { ...anew, spec_hash }, isRewritten };
}

/** What has become of a goal's files in a round. */
export interface Rewritten {
  /** Its author has rewritten them by hand, and the script has not followed yet. */
  readonly isAuthors: boolean;
  /** The description is another one than the script was written for. */
  readonly hasNewSpec: boolean;
  readonly hasNewScript: boolean;
  readonly isRestored?: boolean;
}

/** When a goal's description and its script were written last. */
async function writingTimes({ folderPath }: Work, { spec_path, verifier_path }: GoalRecord) {
  const timeOf = async (path: string) => (await stat(resolve(folderPath, path))).mtimeMs;
  return Promise.all([timeOf(spec_path), timeOf(verifier_path)]).catch(() => [0, 0] as const);
}

/**
 * Compares a goal's files with what its author has agreed to. What the agent has written there without being asked
 * counts for nothing; where its author has gone on from that, it is theirs.
 */
export async function findRewritten(
  work: Work,
  goal: GoalRecord,
  changes: readonly ProjectFileChange[],
  isAsked: boolean,
): Promise<Rewritten> {
  const spec = await readIn(work, goal.spec_path);
  const own = changes.findLast(({ path }) => path === goal.spec_path);
  const isOwn = own?.action === 'delete' || own?.nextHash === hashOf(spec);
  const isByHand = !isOwn && spec?.toString() !== goal.objective_confirmed;
  const hasNewSpec = hashOf(spec) !== goal.spec_hash;
  const hasNewScript = !(await isAs(work, goal.verifier_path, goal.verifier_hash));
  if (!hasNewScript) return { isAuthors: isByHand, hasNewSpec, hasNewScript };
  if (isAsked) {
    const [specAt, scriptAt] = await writingTimes(work, goal);
    return { isAuthors: isByHand && specAt >= scriptAt, hasNewSpec, hasNewScript };
  }
  const isRestored = await bringBackScript(goal, changes);
  return { isAuthors: isByHand || !isRestored, hasNewSpec, hasNewScript: !isRestored, isRestored };
}

/** Whether the agent has written both files for this goal, and not for one before it. */
export const hasWrittenFiles = async (work: Work, goal: GoalRecord): Promise<boolean> =>
  (await writingTimes(work, goal)).every((time) => time > Date.parse(goal.created_at));

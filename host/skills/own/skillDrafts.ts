import { randomUUID } from 'node:crypto';
import { lstat, mkdir, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { inTurn } from '../../../shared/inTurn';
import { messageOf } from '../../../shared/messageOf';
import { inOneLine } from '../../../shared/paths';
import type { ProjectRecord } from '../../../shared/records/project';
import type { SkillCreationResult } from '../../../shared/records/run';
import type { UserSkillPreview } from '../../../shared/records/userSkill';
import { SKILL_DRAFTS_FOLDER } from '../../../shared/wordCounts';
import { note } from '../../devLog';
import { ifPresent, isMissing } from '../../disk/existence';
import { removeFolder } from '../../disk/onceReleased';
import { reachFolder } from '../../disk/reachFolder';
import {
  changeDraft,
  listDraftIds,
  readDraft,
  type SkillCreationDraft,
  writeDraft,
} from './draftRecords';
import {
  knownSkills,
  readStagingRecord,
  readUserSkillPreview,
  restage,
  stageUserSkill,
  stagingFolder,
} from './staging';
import { isLive, revisionFolder, type UserSkillInstallation } from './userSkillIndex';

export interface SkillDraftPlace {
  readonly project: ProjectRecord;
  readonly conversationId: string;
  readonly runId: string;
}

/** A draft as a run finds it. */
export interface OpenSkillDraft extends SkillCreationDraft {
  readonly found: string;
  /** Whether it has been installed as it lies there, with all that its author has corrected since. */
  readonly isInstalled: boolean;
  /** Whether its author has removed it since. */
  readonly isRemoved: boolean;
  /** What its author has installed and the folder does not hold: it may be changed here as well. */
  readonly others: readonly UserSkillInstallation[];
}

/** The skill that teaches the agent how a package is written. */
export const CREATE_SKILL = 'builtin/create-skill';

async function findDraft(
  projectId: string,
  conversationId: string,
): Promise<SkillCreationDraft | undefined> {
  for (const id of await listDraftIds()) {
    const draft = await readDraft(id).catch((error) => {
      // Of another conversation, most likely: its damage must not stop every run.
      note({ scope: 'skills.drafts', message: String(error), level: 'error', data: { id } });
      return undefined;
    });
    if (draft?.projectId === projectId && draft.conversationId === conversationId) return draft;
  }
  return undefined;
}

/** A link in the work would lead the agent's files, and what is read of them, to another place. */
async function makePlainFolder(folder: string): Promise<void> {
  const stats = await ifPresent(lstat(folder));
  if (!stats) await mkdir(folder);
  else if (!stats.isDirectory()) throw new Error('技能草稿目录不能是链接或普通文件。');
}

/**
 * The draft that a run goes on with, or begins when it is asked to. What an earlier run has handed over
 * can be installed until there is something newer: this run may fail, or be about something else.
 */
export async function prepareSkillCreation(
  { project, conversationId, runId }: SkillDraftPlace,
  isRequested: boolean,
): Promise<OpenSkillDraft | undefined> {
  const earlier = await findDraft(project.id, conversationId);
  if (!earlier && !isRequested) return undefined;
  const id = earlier?.id ?? randomUUID();
  const drafts = join(project.folderPath, SKILL_DRAFTS_FOLDER);
  const output = join(drafts, id);
  await reachFolder(project.folderPath);
  await makePlainFolder(drafts);
  await makePlainFolder(output);
  const draft = { ...earlier, id, projectId: project.id, conversationId, runId, output };
  await writeDraft(draft);
  const found = await stampOf(output);
  const installedId = await readStagingRecord(draft.token ?? '').then(
    ({ preview }) => preview.installedId,
    () => undefined,
  );
  const skills = await knownSkills();
  const isInFolder = (skill: UserSkillInstallation) =>
    skill.id === draft.installedId && skill.creationDraftId === id;
  const others = Object.values(skills).filter((skill) => isLive(skill) && !isInFolder(skill));
  const isInstalled = installedId !== undefined && found === draft.told;
  const isRemoved = isInstalled && Boolean(skills[installedId]?.removed);
  return { ...draft, found, isInstalled, isRemoved, others };
}

/** What the agent reads below the author's words. The folder holds one skill at a time. */
export const skillDraftContext = ({
  output,
  token,
  isInstalled,
  isRemoved,
  others,
}: OpenSkillDraft): string =>
  [
    '[客户端技能创建上下文]',
    isRemoved
      ? '本对话创建的技能，作者安装以后又移除了，现在不能用。要装回来，请作者点上文的「预览并安装」。'
      : isInstalled && '本对话创建的技能已经安装。',
    isInstalled
      ? `作者要修改它，或另做一个技能时，才用到技能草稿目录：${output}`
      : `本轮技能草稿目录：${output}`,
    '仅将本次技能包写入此目录（skill.json、SKILL.md 和必要资源）；已有文件可继续修改。不要写入用户技能安装目录或声称安装完成。完成后由客户端校验并请求用户确认安装。',
    isInstalled && '作者要的若是另一个技能，先用 rm -r（不带 -f）清空此目录再写。',
    token &&
      !isInstalled &&
      '目录里的技能还没有安装。作者要的若是另一个技能，先请作者安装现有的，不要覆盖它。',
    others.length > 0 &&
      '作者还装着这些技能，内容以这里为准。要修改其中一个时，先把它的文件复制到草稿目录再改，名字照这里写，安装时就会更新它；新技能不要和它们重名。',
    ...others.map((skill) => inOneLine(`- ${skill.name}：${revisionFolder(skill)}`)),
    '作者这次要的若不是创建或修改技能，就照常完成，写进作品，不改动此目录。',
  ]
    .filter(Boolean)
    .join('\n');

/** Changes with whatever is written there. */
async function stampOf(folder: string): Promise<string> {
  const names = (await readdir(folder, { recursive: true })).sort();
  const stats = await Promise.all(names.map((name) => lstat(join(folder, name))));
  return stats.map(({ size, mtimeMs }, at) => `${names[at]} ${size} ${mtimeMs}`).join('\n');
}

async function stageDraft(
  id: string,
  runId: string,
  isCancelled: () => boolean,
): Promise<SkillCreationResult | undefined> {
  const { output, runId: latestRunId, token: earlier, told } = await readDraft(id);
  if (latestRunId !== runId) {
    return { draftId: id, error: '生成结果已过期，请查看最新一轮对话。' };
  }
  const stamp = await stampOf(output);
  if (stamp === told) return undefined;
  const tell = (change: Partial<SkillCreationDraft>) =>
    changeDraft(id, (now) =>
      now.runId === runId && !isCancelled() ? { ...now, ...change, told: stamp } : now,
    );
  if (stamp === '') {
    await tell({});
    return { draftId: id };
  }
  const { token } = await stageUserSkill(output, 'folder', 'conversation', id).catch(
    async (error) => {
      await tell({});
      throw error;
    },
  );
  const draft = await tell({ token });
  if (draft.token !== token) {
    await removeFolder(stagingFolder(token));
    return { draftId: id, error: '生成已取消或已有更新的运行。' };
  }
  if (!isCancelled()) return { draftId: id, token };
  await changeDraft(id, (now) => (now.token === token ? { ...now, token: earlier, told } : now));
  return { draftId: id, error: '生成已取消。' };
}

/**
 * Makes what the run has written ready to be installed; there is nothing to tell where it has left the
 * draft as it was. Its reply is stored whatever comes of that.
 */
export const finishSkillCreation = (
  { id }: SkillCreationDraft,
  runId: string,
  isCancelled: () => boolean,
): Promise<SkillCreationResult | undefined> =>
  stageDraft(id, runId, isCancelled).catch((error) => ({
    draftId: id,
    error: isMissing(error) ? '技能草稿文件夹已不存在。' : messageOf(error),
  }));

/** What a stopped or failed run has written there is no correction of its author's. */
export async function leaveSkillUnfinished({ id, output, found }: OpenSkillDraft): Promise<void> {
  const unfinished = await stampOf(output);
  if (unfinished !== found) await changeDraft(id, (draft) => ({ ...draft, unfinished }));
}

/** A draft is shown, and so installed, with what its author has corrected in it since, also once it was installed. */
export const readCorrectedPreview = (token: string): Promise<UserSkillPreview> =>
  inTurn(`preview ${token}`, async () => {
    const preview = await readUserSkillPreview(token);
    const { draftId } = await readStagingRecord(token);
    if (!draftId) return preview;
    const { output, told, unfinished } = await readDraft(draftId);
    const stamp = await stampOf(output).catch(() => '');
    if (['', told, unfinished].includes(stamp)) return preview;
    await restage(token, output);
    await changeDraft(draftId, (draft) => ({ ...draft, told: stamp }));
    return readUserSkillPreview(token);
  });

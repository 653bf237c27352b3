import { randomUUID } from 'node:crypto';
import type { SkillRecord } from '../../../shared/records/skill';
import type { UserSkillInstallInput } from '../../../shared/records/userSkill';
import { note } from '../../devLog';
import { removeFolder, renameReleased } from '../../disk/onceReleased';
import { copySkillDirectory } from './copyPackage';
import { changeDraft } from './draftRecords';
import { inspectSkillPackage } from './inspectPackage';
import { changeUserSkills, removeLeftovers } from './skillUsage';
import { findEdited, isFromPreview, rememberInstallation, reopenStaging } from './staging';
import {
  installedRecord,
  isLive,
  liveSkill,
  readUserSkills,
  revisionFolder,
  type UserSkillInstallation,
  type UserSkills,
  writeUserSkills,
} from './userSkillIndex';

const MAX_NAME = 100;
const MAX_DESCRIPTION = 2000;

const isFilled = (text: unknown, maxLength: number): text is string =>
  typeof text === 'string' && text.trim() !== '' && text.length <= maxLength;

/** What follows a change that is done: its failure is no failure of the change. */
const settle = (work: Promise<unknown>): Promise<unknown> =>
  work.catch((error) => note({ scope: 'skills.cleanup', message: String(error), level: 'error' }));

/** Makes the package the skill's current files, wholly or not at all. Earlier ones stay beside it. */
async function addRevision(
  skills: UserSkills,
  skill: UserSkillInstallation,
  source: string,
): Promise<void> {
  const folder = revisionFolder(skill);
  const unfinished = `${folder}.tmp`;
  try {
    await copySkillDirectory(source, unfinished);
    const { digest } = await inspectSkillPackage(unfinished);
    if (digest !== skill.digest) throw new Error('安装内容发生变化，请重试。');
    await renameReleased(unfinished, folder);
    await writeUserSkills({ ...skills, [skill.id]: skill });
  } catch (error) {
    for (const path of [unfinished, folder]) await removeFolder(path);
    throw error;
  }
}

/** A skill that an installation would only repeat. */
async function findInstalled(
  skills: UserSkills,
  given: Pick<UserSkillInstallInput, 'token' | 'digest'>,
  { installedId, isNew }: { readonly installedId?: string; readonly isNew: boolean },
): Promise<UserSkillInstallation | undefined> {
  const live = Object.values(skills).filter(isLive);
  const known =
    live.find((skill) => isFromPreview(skill, given)) ?? live.find(({ id }) => id === installedId);
  if (known || !isNew) return known;
  const editedIds = await findEdited(skills);
  return live.find(({ id, digest }) => digest === given.digest && !editedIds.includes(id));
}

async function remember(token: string, id: string, draftId: string | undefined): Promise<void> {
  await rememberInstallation(token, id);
  if (draftId) await changeDraft(draftId, (draft) => ({ ...draft, installedId: id }));
}

/** Installs exactly what the author saw, as a new skill or over an earlier one, which then comes back. */
export function installUserSkill(input: UserSkillInstallInput): Promise<SkillRecord> {
  const { token, digest, name, description, targetId } = input;
  return changeUserSkills(async () => {
    const { preview, folder, draftId } = await reopenStaging(token);
    if (preview.digest !== digest) throw new Error('预览摘要不匹配，请重新预览。');
    if (!isFilled(name, MAX_NAME) || !isFilled(description, MAX_DESCRIPTION)) {
      throw new Error('请填写有效名称和描述。');
    }
    const skills = await readUserSkills();
    const { installedId } = preview;
    const installed = await findInstalled(skills, input, { installedId, isNew: !targetId });
    if (installed) {
      await settle(remember(token, installed.id, draftId));
      return installedRecord(installed);
    }
    if (targetId && !Object.hasOwn(skills, targetId)) throw new Error('更新目标不存在。');

    const skill: UserSkillInstallation = {
      id: targetId ?? randomUUID(),
      revision: randomUUID(),
      name: name.trim(),
      description: description.trim(),
      digest,
      origin: preview.origin,
      installedToken: token,
      creationDraftId: draftId,
      package: preview,
    };
    await addRevision(skills, skill, folder);
    await settle(remember(token, skill.id, draftId));
    await settle(removeLeftovers());
    return installedRecord(skill);
  });
}

/** The skill's record stays, so that importing it again brings it back under its old id. */
export function removeUserSkill(id: string): Promise<void> {
  return changeUserSkills(async () => {
    const skills = await readUserSkills();
    const skill = liveSkill(skills, id);
    await writeUserSkills({ ...skills, [skill.id]: { ...skill, removed: true } });
    await settle(removeLeftovers());
  });
}

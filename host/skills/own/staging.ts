import { randomUUID } from 'node:crypto';
import { lstat, mkdir, readFile, writeFile } from 'node:fs/promises';
import { basename, join, relative, sep } from 'node:path';
import { stripFrontMatter } from '../../../lib/frontMatter';
import { isRecord, parseJson } from '../../../shared/jsonValues';
import type { UserSkillOrigin } from '../../../shared/records/skill';
import type {
  SkillPackageInspection,
  UserSkillMatch,
  UserSkillPreview,
} from '../../../shared/records/userSkill';
import { isMostlyIn } from '../../../shared/textLikeness';
import { note } from '../../devLog';
import { writeJsonFileAtomically } from '../../disk/jsonFiles';
import { removeFolder, renameReleased } from '../../disk/onceReleased';
import { copySkillDirectory, extractSkillZip, findSkillRoot, isPlainFile } from './copyPackage';
import { readDraft } from './draftRecords';
import { inspectSkillPackage } from './inspectPackage';
import { readPackageFiles } from './packageContent';
import { excluded, PACKAGE_LIMITS } from './packageRules';
import {
  checkedId,
  installedRecord,
  isLive,
  readUserSkills,
  revisionFolder,
  type UserSkillInstallation,
  type UserSkills,
  userSkillsRoot,
} from './userSkillIndex';

/** A package that lies ready, beside the record of what its author was shown. */
interface StagingRecord {
  /** The skill's folder, from the staging folder. */
  readonly root: string;
  readonly preview: UserSkillPreview;
  readonly createdAt: number;
  readonly draftId?: string;
}

export type PackageKind = 'folder' | 'zip' | 'file';

const CONTENTS = 'contents';
const IGNORED = '已忽略 ';

export const stagingFolder = (token: string): string =>
  join(userSkillsRoot(), 'staging', checkedId(token));

const recordPath = (token: string) => join(stagingFolder(token), 'preview.json');

/** A preview is worth showing also while the records of what is installed cannot be read. */
export const knownSkills = (): Promise<UserSkills> =>
  readUserSkills().catch((error) => {
    note({ scope: 'skills', message: String(error), level: 'error' });
    return {};
  });

export const isSkillText = (path: string): boolean => /^skill\.md$/i.test(basename(path));

async function copyText(source: string, target: string): Promise<string[]> {
  const stats = await lstat(source);
  if (!isPlainFile(stats) || stats.size > PACKAGE_LIMITS.entry || !isSkillText(source)) {
    throw new Error('请选择不超过 1 MiB 的 SKILL.md 文件。');
  }
  const bytes = await readFile(source);
  if (bytes.length > PACKAGE_LIMITS.entry) throw new Error('入口体积超限。');
  await writeFile(join(target, 'SKILL.md'), bytes, { flag: 'wx' });
  return [];
}

const takeIn: Readonly<
  Record<PackageKind, (source: string, target: string) => Promise<readonly string[]>>
> = {
  folder: copySkillDirectory,
  zip: extractSkillZip,
  file: copyText,
};

/** The skills that were corrected in their folders, which go with the next update. To look into one corrects nothing. */
export async function findEdited(skills: UserSkills): Promise<readonly string[]> {
  const edited: string[] = [];
  // One after another: a package may hold up to 200 MiB.
  for (const skill of Object.values(skills).filter(isLive)) {
    const found = await readPackageFiles(revisionFolder(skill), excluded).catch(() => undefined);
    // What no package may hold has come since as well.
    if (found?.digest !== skill.digest) edited.push(skill.id);
  }
  return edited;
}

type Found = SkillPackageInspection & Pick<UserSkillPreview, 'editedIds'>;

const toMatch = (
  { id, name, digest, removed }: UserSkillInstallation,
  found: Found,
): UserSkillMatch => ({
  id,
  name,
  identical: digest === found.digest && !found.editedIds?.includes(id),
  removed: removed === true,
});

const findMatches = (skills: UserSkills, found: Found): UserSkillMatch[] =>
  Object.values(skills)
    .filter(
      ({ digest, name, package: installed }) =>
        digest === found.digest ||
        name === found.name ||
        (found.externalId !== '' && installed.externalId === found.externalId),
    )
    .map((skill) => toMatch(skill, found));

/** Copies a package into a folder of its own, where nothing changes it until the author decides. */
export async function stageUserSkill(
  source: string,
  kind: PackageKind,
  origin: UserSkillOrigin = 'import',
  draftId?: string,
): Promise<UserSkillPreview> {
  const token = randomUUID();
  const contents = join(stagingFolder(token), CONTENTS);
  try {
    await mkdir(contents, { recursive: true });
    const leftOut = await takeIn[kind](source, contents);
    const root = await findSkillRoot(contents);
    const skills = await knownSkills();
    const found = { ...(await inspectSkillPackage(root)), editedIds: await findEdited(skills) };
    const preview: UserSkillPreview = {
      ...found,
      warnings: [...leftOut, ...found.warnings],
      token,
      origin,
      matches: findMatches(skills, found),
    };
    const record: StagingRecord = {
      root: relative(stagingFolder(token), root),
      preview,
      createdAt: Date.now(),
      draftId,
    };
    await writeJsonFileAtomically(recordPath(token), record);
    return preview;
  } catch (error) {
    await removeFolder(stagingFolder(token));
    throw error;
  }
}

/** Takes a folder in anew under the token by which it is known already. */
export async function restage(token: string, source: string): Promise<void> {
  const { draftId, preview } = await readStagingRecord(token);
  const fresh = await stageUserSkill(source, 'folder', preview.origin, draftId);
  const record = await readStagingRecord(fresh.token);
  await writeJsonFileAtomically(recordPath(fresh.token), {
    ...record,
    preview: { ...fresh, token },
  });
  const former = stagingFolder(randomUUID());
  await renameReleased(stagingFolder(token), former);
  await renameReleased(stagingFolder(fresh.token), stagingFolder(token));
  await removeFolder(former);
}

export async function readStagingRecord(token: string): Promise<StagingRecord> {
  const record = parseJson(await readFile(recordPath(token), 'utf8'));
  if (!isRecord(record) || !isRecord(record.preview)) throw new Error('The record is damaged.');
  return record as unknown as StagingRecord;
}

function isInContents(root: unknown): root is string {
  if (typeof root !== 'string' || root.split(/[/\\]/).includes('..')) return false;
  return root === CONTENTS || root.startsWith(CONTENTS + sep);
}

/**
 * What a draft has become before is offered by name; under that name it goes on. So does any skill that the
 * author had changed in a conversation: two of one name could not be told apart. Another one that only has its
 * name would be lost.
 */
function withEarlier(
  preview: UserSkillPreview,
  skills: readonly UserSkillInstallation[],
  isOfDraft: (skill: UserSkillInstallation) => boolean,
): UserSkillPreview {
  const { name } = preview;
  const own = skills.filter(isOfDraft);
  const namesake = skills.findLast(
    (skill) =>
      isLive(skill) &&
      skill.name === name &&
      isMostlyIn(stripFrontMatter(skill.package.text), preview.text),
  );
  const updated = own.find((skill) => [skill.name, skill.package.name].includes(name)) ?? namesake;
  const offered = [...new Set([...own, ...(updated ? [updated] : [])])];
  return {
    ...preview,
    targetId: updated?.id,
    matches: [
      ...offered.map((skill) => toMatch(skill, preview)),
      ...preview.matches.filter(({ id }) => !offered.some((skill) => skill.id === id)),
    ],
  };
}

/** The package behind a token; that of a draft names the skills that the draft became before. */
async function openStaging(token: string): Promise<StagingRecord> {
  const record = await readStagingRecord(token).catch((cause) => {
    throw new Error('预览已过期或草稿已丢失，请重新导入或生成。', { cause });
  });
  if (record.preview.token !== token || !isInContents(record.root)) {
    throw new Error('预览目录无效。');
  }
  const { draftId } = record;
  if (!draftId) return record;
  const draft = await readDraft(draftId);
  if (draft.token !== token) throw new Error('这份草稿已有新修订，请使用最新结果。');
  const preview = withEarlier(
    record.preview,
    Object.values(await knownSkills()),
    ({ id, creationDraftId }) => id === draft.installedId || creationDraftId === draftId,
  );
  return { ...record, preview };
}

/** The package as it is now: its files have to be those of the preview, this machine may have changed. */
export async function reopenStaging(token: string): Promise<StagingRecord & { folder: string }> {
  const record = await openStaging(token);
  const { preview } = record;
  const folder = join(stagingFolder(token), record.root);
  const found = await inspectSkillPackage(folder);
  if (found.digest !== preview.digest) throw new Error('预览内容已变化，请重新导入或生成。');
  const leftOut = preview.warnings.filter((warning) => warning.startsWith(IGNORED));
  const warnings = [...new Set([...leftOut, ...found.warnings])];
  return { ...record, folder, preview: { ...preview, availability: found.availability, warnings } };
}

/** What its author has called a skill, and said of it, outlasts the words of the draft that updates it. */
const asUpdate = (
  preview: UserSkillPreview,
  { name, description, package: draft }: UserSkillInstallation,
): UserSkillPreview => ({
  ...preview,
  name: name === draft.name ? preview.name : name,
  description: description === draft.description ? preview.description : description,
});

/** A draft keeps its token when its author corrects it. */
export const isFromPreview = (
  { installedToken, digest }: UserSkillInstallation,
  preview: Pick<UserSkillPreview, 'token' | 'digest'>,
): boolean => installedToken === preview.token && digest === preview.digest;

export async function readUserSkillPreview(token: string): Promise<UserSkillPreview> {
  const { preview, draftId } = await reopenStaging(token);
  const known = await knownSkills();
  const skills = Object.values(known);
  const live = skills.filter(isLive);
  // Each run takes the draft in anew: unchanged, it is still what was installed.
  const isSameDraft = ({ creationDraftId, digest }: UserSkillInstallation) =>
    draftId !== undefined && creationDraftId === draftId && digest === preview.digest;
  const installed =
    live.find((skill) => isFromPreview(skill, preview)) ??
    live.find(({ id }) => id === preview.installedId) ??
    live.find(isSameDraft);
  const updated = skills.find(({ id }) => id === preview.targetId);
  return {
    ...(updated ? asUpdate(preview, updated) : preview),
    editedIds: await findEdited(known),
    installedSkill: installed && installedRecord(installed),
  };
}

/** Notes what a package was installed as, so that asking again answers the same skill. */
export async function rememberInstallation(token: string, installedId: string): Promise<void> {
  const record = await readStagingRecord(token);
  const preview = { ...record.preview, installedId };
  await writeJsonFileAtomically(recordPath(token), { ...record, preview });
}

/** What the agent has drafted stays: its card can still install it. */
export async function cancelUserSkillPreview(token: string): Promise<void> {
  const { draftId } = await openStaging(token);
  if (!draftId) await removeFolder(stagingFolder(token));
}

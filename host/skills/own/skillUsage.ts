import { AsyncLocalStorage } from 'node:async_hooks';
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { inTurn } from '../../../shared/inTurn';
import { removeFolder } from '../../disk/onceReleased';
import type { ResolvedSkill } from '../skillFolder';
import { readStagingRecord } from './staging';
import { isLive, isUserSkillId, readUserSkills, userSkillsRoot } from './userSkillIndex';

const STAGING_LIFE_MS = 86_400_000;

/** Runs at work, which may read any file that they were told of. */
let readers = 0;

const resolutionsOfRun = new AsyncLocalStorage<Map<string, Promise<ResolvedSkill>>>();

/** Changes of what is installed take turns, and so does the removal of what no longer is. */
export const changeUserSkills = <T>(change: () => Promise<T>): Promise<T> =>
  inTurn(userSkillsRoot(), change);

const namesIn = (folder: string): Promise<string[]> => readdir(folder).catch(() => []);

async function isAwaited(token: string): Promise<boolean> {
  const { mtimeMs } = await stat(join(userSkillsRoot(), 'staging', token));
  if (Date.now() - mtimeMs < STAGING_LIFE_MS) return true;
  const record = await readStagingRecord(token).catch(() => undefined);
  return record?.draftId !== undefined;
}

/** Removes forgotten previews and superseded files, unless a run may still read them. Asked in turn. */
export async function removeLeftovers(): Promise<void> {
  if (readers > 0) return;
  const root = userSkillsRoot();
  for (const token of (await namesIn(join(root, 'staging'))).filter(isUserSkillId)) {
    if (!(await isAwaited(token))) await removeFolder(join(root, 'staging', token));
  }
  const skills = await readUserSkills();
  for (const id of (await namesIn(join(root, 'packages'))).filter(isUserSkillId)) {
    const skill = skills[id];
    const current = isLive(skill) ? skill.revision : undefined;
    for (const revision of await namesIn(join(root, 'packages', id))) {
      if (revision !== current) await removeFolder(join(root, 'packages', id, revision));
    }
  }
}

export const cleanupUserSkillStorage = (): Promise<void> => changeUserSkills(removeLeftovers);

/** Keeps every file that the action may have been told of until it ends, and each skill as it found it. */
export async function withUserSkillsUsage<T>(action: () => Promise<T>): Promise<T> {
  readers += 1;
  try {
    return await resolutionsOfRun.run(new Map(), action);
  } finally {
    readers -= 1;
    if (readers === 0) await cleanupUserSkillStorage().catch(() => {});
  }
}

/** One answer for a whole run; outside of one, skills are read anew each time. */
export function onceInRun(
  id: string,
  resolve: () => Promise<ResolvedSkill>,
): Promise<ResolvedSkill> {
  const resolutions = resolutionsOfRun.getStore();
  const resolution = resolutions?.get(id) ?? resolve();
  resolutions?.set(id, resolution);
  return resolution;
}

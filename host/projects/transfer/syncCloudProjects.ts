import { join } from 'node:path';
import { oneAnswer } from '../../../shared/oneAnswer';
import type { CloudProjectSyncResult } from '../../../shared/records/projectTransfer';
import { confirmDesktopProjectSync, listDesktopCloudProjects } from '../../auth/accountWork';
import { getDesktopAuthState } from '../../auth/authService';
import { note } from '../../devLog';
import { readJsonFile, writeJsonFileAtomically } from '../../disk/jsonFiles';
import { workspaceFolder } from '../dataRoots';
import { AUTO_CREATED_PROJECT_DESCRIPTION } from '../placeholders';
import { readProjectIndex } from '../projectIndex';
import { readProjectOf } from '../projectRecord';
import { PackageLimitError } from './cloudPackage';
import { type CloudProject, importCloudProject } from './importCloudProject';
import { forgetProgress, readProgress, settleImport, writeProgress } from './unfinishedImport';

const markerPath = () => join(workspaceFolder(), 'project-sync.json');

/** Whether this machine holds a work of the author's own, not only the one that everybody begins with. */
export async function hasUserProjects(): Promise<boolean> {
  const index = await readProjectIndex();
  const projects = await Promise.all(index.map(({ id }) => readProjectOf(id, index)));
  return projects.some(
    (project) => project && project.description !== AUTO_CREATED_PROJECT_DESCRIPTION,
  );
}

const notTriggered = (reason: string): CloudProjectSyncResult => ({
  triggered: false,
  reason,
  synced: [],
  skipped: [],
  failed: [],
});

async function tryImport(project: CloudProject): Promise<'synced' | 'skipped' | 'failed'> {
  try {
    await importCloudProject(project);
    return 'synced';
  } catch (error) {
    if (error instanceof PackageLimitError) return 'skipped';
    note({
      scope: 'projects.sync',
      message: String(error),
      level: 'error',
      data: { projectId: project.id },
    });
    return 'failed';
  }
}

/** Why there is nothing to begin with; an import that was cut off has begun already. */
async function findObstacle(onlyUnfinished: boolean): Promise<string | undefined> {
  if (onlyUnfinished) return '没有中断的同步';
  if (await hasUserProjects()) return '本机已有项目，不同步';
  return (await readJsonFile(markerPath())) ? '本机已用掉这次同步机会' : undefined;
}

async function bringAll(
  { syncEnabled, alreadySynced, projects }: Awaited<ReturnType<typeof listDesktopCloudProjects>>,
  synced: readonly string[],
): Promise<CloudProjectSyncResult> {
  if (!syncEnabled) return notTriggered('服务端未开启云端项目同步');
  if (alreadySynced) return notTriggered('该账号已用过这次同步机会');
  if (projects.length === 0) return notTriggered('云端没有可同步的项目');

  const ids = {
    synced: [...synced],
    skipped: projects.filter(({ syncable }) => !syncable).map(({ id }) => id),
    failed: [] as string[],
  };
  const isLeft = ({ id, syncable }: (typeof projects)[number]) =>
    syncable && !ids.synced.includes(id);
  for (const project of projects.filter(isLeft)) {
    ids[await tryImport(project)].push(project.id);
    await settleImport();
  }
  if (ids.failed.length === 0 && ids.synced.length > 0) {
    await confirmDesktopProjectSync(ids.synced);
    await writeJsonFileAtomically(markerPath(), { syncedAt: new Date().toISOString() });
  }
  return { triggered: true, ...ids };
}

async function sync(onlyUnfinished: boolean): Promise<CloudProjectSyncResult> {
  await settleImport();
  const account = await getDesktopAuthState();
  const userId = account.status === 'signed-in' ? account.user.id : '';
  const progress = await readProgress(userId);
  const obstacle = progress ? undefined : await findObstacle(onlyUnfinished);
  if (obstacle) return notTriggered(obstacle);
  // Without a network this fails, and what was cut off still waits for the next start.
  const offer = await listDesktopCloudProjects();
  const { synced } = progress ?? { synced: [] };
  await writeProgress({ userId, synced });
  return bringAll(offer, synced).finally(forgetProgress);
}

/**
 * Brings the account's cloud projects down to a machine that has none, once. Whoever merely starts the
 * program gets what is left of an import that was cut off.
 */
export const syncCloudProjects = (onlyUnfinished = false): Promise<CloudProjectSyncResult> =>
  oneAnswer(sync, () => sync(onlyUnfinished));

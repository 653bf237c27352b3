import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { inTurn } from '../../../shared/inTurn';
import type { ProjectRecord } from '../../../shared/records/project';
import { readJsonFile, writeJsonFileAtomically } from '../../disk/jsonFiles';
import { removeFolder } from '../../disk/onceReleased';
import { workspaceFolder } from '../dataRoots';
import { readProject } from '../projectStore';
import { forgetProjectStateRoot, projectStateRoot } from '../stateRoots';

/** How far an author's import has come. It lasts until the import ends, and outlasts one that is cut off. */
interface Progress {
  readonly userId: string;
  /** What has become a project here, by its id in the cloud. */
  readonly synced: readonly string[];
  /** Where the present package is unpacked. */
  readonly staging?: string;
}

const progressPath = () => join(workspaceFolder(), 'project-sync-progress.json');

export const writeProgress = (progress: Progress): Promise<void> =>
  writeJsonFileAtomically(progressPath(), progress);

async function changeProgress(change: (progress: Progress) => Progress): Promise<void> {
  const progress = await readJsonFile<Progress>(progressPath());
  if (progress) await writeProgress(change(progress));
}

/** Noted before the author's words lie there. */
export const noteStaging = (staging: string): Promise<void> =>
  changeProgress((progress) => ({ ...progress, staging }));

export const forgetProgress = (): Promise<void> => rm(progressPath(), { force: true });

export async function readProgress(userId: string): Promise<Progress | undefined> {
  const progress = await readJsonFile<Progress>(progressPath());
  return progress?.userId === userId ? progress : undefined;
}

/** The one project that is being copied. */
interface Unfinished {
  readonly id: string;
  readonly cloudId: string;
  readonly folders: readonly string[];
}

const notePath = () => join(workspaceFolder(), 'project-import.json');

/** Noted before the first file is copied, so that whatever is cut off can be cleared away later. */
export const noteImport = (cloudId: string, { id, folderPath }: ProjectRecord): Promise<void> =>
  writeJsonFileAtomically(notePath(), {
    id,
    cloudId,
    folders: [folderPath, projectStateRoot(id)],
  });

/** Takes away the files of an import that never became a project; one that did counts as brought. */
export const settleImport = (): Promise<void> =>
  inTurn(notePath(), async () => {
    const { staging } = (await readJsonFile<Progress>(progressPath())) ?? {};
    if (staging) await removeFolder(staging);
    const unfinished = await readJsonFile<Unfinished>(notePath());
    if (!unfinished) return;
    const { id, cloudId, folders } = unfinished;
    if (await readProject(id)) {
      await changeProgress((progress) => ({
        ...progress,
        synced: [...progress.synced, cloudId],
      }));
    } else {
      for (const folder of folders) await removeFolder(folder);
      forgetProjectStateRoot(id);
    }
    await rm(notePath(), { force: true });
  });

import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { ProjectRecord } from '../../../shared/records/project';
import { readJsonFile, writeJsonFileAtomically } from '../../jsonFiles';
import { workspaceFolder } from '../dataRoots';
import { readProject } from '../projectStore';
import { forgetProjectStateRoot, projectStateRoot } from '../stateRoots';

interface Unfinished {
  readonly id: string;
  readonly folders: readonly string[];
}

const notePath = () => join(workspaceFolder(), 'project-import.json');

/** Noted before the first file is copied, so that whatever is cut off can be cleared away later. */
export const noteImport = ({ id, folderPath }: ProjectRecord): Promise<void> =>
  writeJsonFileAtomically(notePath(), { id, folders: [folderPath, projectStateRoot(id)] });

/** Takes away the files of an import that never became a project; one that did stays. */
export async function clearUnfinishedImport(): Promise<void> {
  const unfinished = await readJsonFile<Unfinished>(notePath());
  if (!unfinished) return;
  const { id, folders } = unfinished;
  if (!(await readProject(id))) {
    for (const folder of folders) await rm(folder, { recursive: true, force: true, maxRetries: 5 });
    forgetProjectStateRoot(id);
  }
  await rm(notePath(), { force: true });
}

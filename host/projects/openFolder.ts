import { basename, join } from 'node:path';
import type { ProjectRecord, ProjectScene } from '../../shared/records/project';
import { desktop } from '../desktop/port';
import { fileExists } from '../jsonFiles';
import { DRAMA_SHEET } from './dramaSkeleton';
import { createProject } from './newProject';
import { OPENED_FOLDER_DESCRIPTION, UNNAMED_PROJECT } from './placeholders';
import { readProjectIndex } from './projectIndex';
import { readProject, realPathOf, requireProject } from './projectStore';

const DRAMA_MARKS = [DRAMA_SHEET, '05-剧本', join('.inkloom', 'drama.json')];

export async function detectFolderScene(folder: string): Promise<ProjectScene> {
  const marks = await Promise.all(DRAMA_MARKS.map((mark) => fileExists(join(folder, mark))));
  return marks.includes(true) ? 'short-drama' : 'novel';
}

/** The project that a folder already is, perhaps opened by another way to it. */
async function findProjectOfFolder(folder: string): Promise<ProjectRecord | null> {
  const wanted = await realPathOf(folder);
  for (const { id, folderPath } of await readProjectIndex()) {
    if ((await realPathOf(folderPath)) !== wanted) continue;
    const project = await readProject(id);
    if (project) return project;
  }
  return null;
}

/** The author chooses a folder of their own; none when they choose nothing. */
export async function openProjectFolder(scene?: ProjectScene): Promise<ProjectRecord | null> {
  const { canceled, filePaths } = await desktop.dialog.showOpenDialog({
    title: '选择项目文件夹',
    properties: ['openDirectory', 'createDirectory'],
  });
  const [folderPath] = filePaths;
  if (canceled || !folderPath) return null;
  return (
    (await findProjectOfFolder(folderPath)) ??
    createProject({
      name: basename(folderPath) || UNNAMED_PROJECT,
      description: OPENED_FOLDER_DESCRIPTION,
      folderPath,
      scene: scene ?? (await detectFolderScene(folderPath)),
    })
  );
}

export async function openProjectDirectory(id: string): Promise<void> {
  const { folderPath } = await requireProject(id);
  await desktop.shell.openPath(folderPath);
}

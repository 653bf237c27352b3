import { basename, join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { mapWithConcurrency } from '../../shared/concurrency';
import type { ProjectRecord, ProjectScene } from '../../shared/records/project';
import { desktop } from '../desktop/port';
import { fileExists } from '../disk/jsonFiles';
import { reachFolder } from '../disk/reachFolder';
import { DRAMA_SHEET } from './dramaSkeleton';
import { folderMark } from './folderMark';
import { createProject } from './newProject';
import { OPENED_FOLDER_DESCRIPTION, UNNAMED_PROJECT } from './placeholders';
import { readProjectIndex } from './projectIndex';
import { followFolder, readProject, requireProject } from './projectStore';

const DRAMA_MARKS = [DRAMA_SHEET, '05-剧本', join('.inkloom', 'drama.json')];

export async function detectFolderScene(folder: string): Promise<ProjectScene> {
  const marks = await Promise.all(DRAMA_MARKS.map((mark) => fileExists(join(folder, mark))));
  return marks.includes(true) ? 'short-drama' : 'novel';
}

const ASKED_AT_ONCE = 4;
const PATIENCE_MS = 1000;

/** Where a work lies. The disk of the folder that was chosen has just answered: no other one matters. */
const placeOf = (folderPath: string): Promise<string> =>
  Promise.race([
    reachFolder(folderPath).catch(() => folderPath),
    setTimeout(PATIENCE_MS, folderPath, { ref: false }),
  ]);

/** The project that a folder already is, perhaps opened by another way to it. */
async function findProjectOfFolder(folder: string): Promise<ProjectRecord | null> {
  const index = await readProjectIndex();
  const places = await mapWithConcurrency(index, ASKED_AT_ONCE, (entry) =>
    placeOf(entry.folderPath),
  );
  for (const { id } of index.filter((_, place) => places[place] === folder)) {
    const project = await readProject(id);
    if (project) return project;
  }
  return null;
}

/** The project whose folder has been moved or renamed, or whose disk has come back under another name. */
async function findMovedProject(folder: string): Promise<ProjectRecord | null> {
  const mark = await folderMark(folder);
  const moved = mark && (await readProjectIndex()).find((entry) => entry.folderMark === mark);
  return moved ? followFolder(moved.id, folder) : null;
}

/** The author chooses a folder of their own; none when they choose nothing. */
export async function openProjectFolder(scene?: ProjectScene): Promise<ProjectRecord | null> {
  const { canceled, filePaths } = await desktop.dialog.showOpenDialog({
    title: '选择项目文件夹',
    properties: ['openDirectory', 'createDirectory'],
  });
  const [folderPath] = filePaths;
  if (canceled || !folderPath) return null;
  const folder = await reachFolder(folderPath);
  return (
    (await findProjectOfFolder(folder)) ??
    (await findMovedProject(folder)) ??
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
  // The system would open nothing, and say nothing.
  await reachFolder(folderPath);
  await desktop.shell.openPath(folderPath);
}

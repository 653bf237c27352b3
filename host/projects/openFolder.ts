import { stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { mapWithConcurrency } from '../../shared/concurrency';
import { baseName } from '../../shared/paths';
import type { FolderQuestion, ProjectRecord, ProjectScene } from '../../shared/records/project';
import { newestFirst } from '../../shared/sorting';
import { desktop } from '../desktop/port';
import { readPlainFile } from '../disk/plainFile';
import { isAway, reachFolder } from '../disk/reachFolder';
import { findFolderMark, folderMark } from './folderMark';
import { findOwner, type Kinship } from './folderOwner';
import { detectFolderScene } from './folderScene';
import { createProject } from './newProject';
import { OPENED_FOLDER_DESCRIPTION, UNNAMED_PROJECT } from './placeholders';
import { readProjectIndex } from './projectIndex';
import { followFolder, readProject, requireProject } from './projectStore';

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

async function isOneFolder(left: string, right: string): Promise<boolean> {
  const [a, b] = await Promise.all([stat(left, { bigint: true }), stat(right, { bigint: true })]);
  return a.dev === b.dev && a.ino === b.ino;
}

const stateOf = (own: string, chosen: string): Promise<Kinship<unknown>['own']> =>
  reachFolder(own)
    .then(async (place) => ((await isOneFolder(place, chosen)) ? 'chosen' : 'there'))
    .catch((error) => (isAway(error) ? 'gone' : 'there'));

/** How a folder is called, and how it was when a work was begun in it. On another disk it has lost its mark. */
async function namesOf(folder: string): Promise<readonly (string | undefined)[]> {
  const about = await readPlainFile(join(folder, 'README.md')).catch(() => '');
  return [baseName(folder), /^# (.+)/.exec(`${about}`)?.[1]];
}

/** The works that may have lain in a folder, the last used first. */
async function findKin(folder: string): Promise<Kinship<ProjectRecord>[]> {
  const [chosen, names] = await Promise.all([folderMark(folder), namesOf(folder)]);
  const kin: Kinship<ProjectRecord>[] = [];
  for (const { id, folderPath, folderMark: last, formerMark } of await readProjectIndex()) {
    const mark = chosen && (chosen === last ? 'last' : chosen === formerMark && 'former');
    const hasItsName = names.includes(baseName(folderPath));
    const work = mark || hasItsName ? await readProject(id) : null;
    if (!work) continue;
    const own = await stateOf(folderPath, folder);
    kin.push({ work, ...(mark && { mark }), hasItsName, own });
  }
  return kin.sort((a, b) => newestFirst(a.work.updatedAt, b.work.updatedAt));
}

/** Goes on with a work in the chosen folder, and with those beside it: their disk may have another name now. */
async function bringWorks(work: ProjectRecord, folder: string): Promise<ProjectRecord | null> {
  const project = await followFolder(work.id, folder);
  for (const { id, folderPath, folderMark: mark } of await readProjectIndex()) {
    const place = join(dirname(folder), basename(folderPath));
    const hasCome = mark && place !== folderPath && (await findFolderMark(place)) === mark;
    if (hasCome) await followFolder(id, place);
  }
  return project;
}

interface ChosenFolder {
  readonly folderPath: string;
  /** Its real path. */
  readonly folder: string;
  readonly scene?: ProjectScene;
}

const createWork = async ({ folderPath, scene }: ChosenFolder): Promise<ProjectRecord> =>
  createProject({
    name: basename(folderPath) || UNNAMED_PROJECT,
    description: OPENED_FOLDER_DESCRIPTION,
    folderPath,
    scene: scene ?? (await detectFolderScene(folderPath)),
  });

/** What the author has yet to be asked about the folder that they chose last. */
let open: (ChosenFolder & { readonly perhaps: readonly Kinship<ProjectRecord>[] }) | undefined;

/**
 * The author chooses a folder of their own; none when they choose nothing, or when only they can tell
 * whose it is: `readFolderQuestion` then has a question for them.
 */
export async function openProjectFolder(scene?: ProjectScene): Promise<ProjectRecord | null> {
  open = undefined;
  const { canceled, filePaths } = await desktop.dialog.showOpenDialog({
    title: '选择项目文件夹',
    properties: ['openDirectory', 'createDirectory'],
  });
  const [folderPath] = filePaths;
  if (canceled || !folderPath) return null;
  const folder = await reachFolder(folderPath);
  const present = await findProjectOfFolder(folder);
  if (present) return present;
  const { owner, perhaps } = findOwner(await findKin(folder));
  if (owner) return owner.own === 'chosen' ? owner.work : bringWorks(owner.work, folder);
  const chosen = { folderPath, folder, scene };
  if (perhaps.length === 0) return createWork(chosen);
  open = { ...chosen, perhaps };
  return null;
}

/** Whether the chosen folder is that of a certain work; none when there is nothing to ask. */
export function readFolderQuestion(): FolderQuestion | null {
  const [asked] = open?.perhaps ?? [];
  if (!asked) return null;
  const { id, name, folderPath } = asked.work;
  return { projectId: id, name, lastPlace: folderPath, isGone: asked.own === 'gone' };
}

/** Opens the folder as the author says; none when the next question has to be answered first. */
export async function answerFolderQuestion(
  projectId: string,
  isThisWork: boolean,
): Promise<ProjectRecord | null> {
  const asked = open;
  const [first, ...perhaps] = asked?.perhaps ?? [];
  if (!asked || first?.work.id !== projectId) throw new Error('请重新选择文件夹。');
  // A while has passed since it was chosen, and a new work would make the folder anew.
  await reachFolder(asked.folder);
  if (!isThisWork && perhaps.length > 0) {
    open = { ...asked, perhaps };
    return null;
  }
  const project = await (isThisWork ? bringWorks(first.work, asked.folder) : createWork(asked));
  open = undefined;
  return project;
}

export async function openProjectDirectory(id: string): Promise<void> {
  const { folderPath } = await requireProject(id);
  // The system would open nothing, and say nothing.
  await reachFolder(folderPath);
  await desktop.shell.openPath(folderPath);
}

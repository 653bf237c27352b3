import { chmod, mkdir, rm, writeFile } from 'node:fs/promises';
import path, { join } from 'node:path';
import type { DataDirectoryInfo, UserWorkspacePaths } from '../../shared/records/project';
import { desktop } from '../desktop/port';

/** Fixed, so that the project index can be found before the data root is known. */
export const workspaceFolder = (): string => join(desktop.app.getPath('home'), '.quenda');

/** Where the data goes when the program was installed on another drive than the system's. */
export function installDriveFolder(program: string, home: string, paths = path): string | null {
  const drive = paths.parse(program).root;
  const isSystemDrive = drive.toLowerCase() === paths.parse(home).root.toLowerCase();
  return drive && !isSystemDrive ? paths.join(drive, 'InkloomData') : null;
}

/** Only a real write tells: access lists and virtualised folders make other checks lie. */
async function canWrite(folder: string): Promise<boolean> {
  const probe = join(folder, `.write-probe-${process.pid}-${Date.now()}`);
  try {
    await mkdir(folder, { recursive: true });
    await writeFile(probe, 'ok');
    await rm(probe);
    return true;
  } catch {
    return false;
  }
}

async function findDataRoot(): Promise<DataDirectoryInfo> {
  const { app } = desktop;
  const folder = installDriveFolder(app.getPath('exe'), app.getPath('home'));
  return folder && (await canWrite(folder))
    ? { root: folder, source: 'install-drive' }
    : { root: app.getPath('userData'), source: 'legacy' };
}

let dataRoot: Promise<DataDirectoryInfo> | undefined;

/** Decides where new data is written; what exists already is never moved. */
export function resolveDataRoot(): Promise<DataDirectoryInfo> {
  dataRoot ??= findDataRoot();
  return dataRoot;
}

export async function openDataDirectory(): Promise<void> {
  const { root } = await resolveDataRoot();
  await mkdir(root, { recursive: true, mode: 0o700 });
  const failure = await desktop.shell.openPath(root);
  if (failure) throw new Error(failure);
}

/** A folder of the workbench's own. Other people on the machine have no business in it. */
async function keepPrivate(folder: string): Promise<void> {
  await mkdir(folder, { recursive: true, mode: 0o700 });
  await chmod(folder, 0o700);
}

export async function ensureUserWorkspace(): Promise<UserWorkspacePaths> {
  const workspacePath = workspaceFolder();
  const { root } = await resolveDataRoot();
  const newWorks = join(root, 'quenda-workspace');
  const projectsPath = join(newWorks, 'projects');
  const agentHomes = join(desktop.app.getPath('userData'), 'codex');
  await Promise.all([workspacePath, newWorks, agentHomes].map(keepPrivate));
  await mkdir(projectsPath, { recursive: true });
  return { workspacePath, projectsPath };
}

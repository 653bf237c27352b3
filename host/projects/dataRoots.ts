import { mkdir, rm, writeFile } from 'node:fs/promises';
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
  await mkdir(root, { recursive: true });
  const failure = await desktop.shell.openPath(root);
  if (failure) throw new Error(failure);
}

export async function ensureUserWorkspace(): Promise<UserWorkspacePaths> {
  const workspacePath = workspaceFolder();
  const { root } = await resolveDataRoot();
  const projectsPath = join(root, 'quenda-workspace', 'projects');
  await Promise.all(
    [workspacePath, projectsPath].map((folder) => mkdir(folder, { recursive: true })),
  );
  return { workspacePath, projectsPath };
}

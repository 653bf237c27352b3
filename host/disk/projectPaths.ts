import { realpath } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from 'node:path';
import { normalizeRelativePath, withSlashes } from '../../shared/paths';
import type { ProjectRecord } from '../../shared/records/project';
import { isMissing } from './existence';
import { reachFolder } from './reachFolder';

export function isInside(folder: string, path: string): boolean {
  const way = relative(folder, path);
  return way !== '..' && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

const escapes = (path: string): Error => new Error(`Path escapes project folder: ${path}`);

function placeIn(folder: string, relativePath: string): string {
  const path = resolve(folder, normalizeRelativePath(relativePath));
  if (!isInside(folder, path)) throw escapes(relativePath);
  return path;
}

/**
 * The place of a project's file or folder; the empty path is the project folder itself. Fails in the
 * author's language when the folder is away or its disk silent.
 */
export async function resolveProjectPath(
  { folderPath }: ProjectRecord,
  relativePath = '',
): Promise<string> {
  return placeIn(await reachFolder(folderPath), relativePath);
}

/** Where a path leads, links followed, whether there is something yet or not. */
async function targetOf(path: string): Promise<string> {
  return realpath(path).catch(async (error) => {
    if (!isMissing(error)) throw error;
    return join(await targetOf(dirname(path)), basename(path));
  });
}

/** The same for writing: a link is followed to its target, which must lie in the project too. */
export async function resolveWritablePath(
  project: ProjectRecord,
  relativePath = '',
): Promise<string> {
  const target = await targetOf(await resolveProjectPath(project, relativePath));
  if (!isInside(await realpath(project.folderPath), target)) throw escapes(relativePath);
  return target;
}

/** Whether links on the way to a file lead out of the project's folder. */
export const leadsOutside = async ({ folderPath }: ProjectRecord, path: string): Promise<boolean> =>
  !isInside(await realpath(folderPath), await realpath(path));

/** How the readings of a project's files name a folder in it: with "/" at the end, or empty for all. */
export function folderPrefix(root: string, relativePath: string): string {
  const folder = toProjectRelative(root, placeIn(root, relativePath));
  return folder && `${folder}/`;
}

export const toProjectRelative = (folder: string, path: string): string =>
  withSlashes(relative(folder, path));

import { readFile, realpath, stat } from 'node:fs/promises';
import { isAbsolute, join, resolve } from 'node:path';
import { MAX_IMAGE_BYTES } from '../../shared/imageLimit';
import { imageMimeType } from '../../shared/imageTypes';
import { inTurn } from '../../shared/inTurn';
import { normalizeRelativePath } from '../../shared/paths';
import { fileExists } from '../disk/existence';
import { checkImage, fitImage } from '../disk/imageBytes';
import { isInside, resolveProjectPath } from '../disk/projectPaths';
import { appRootPath } from '../paths';
import { requireProject } from '../projects/projectStore';
import { projectStateRoot } from '../projects/stateRoots';

const realPathOf = (path: string) => realpath(path).catch(() => path);

async function findImage(path: string, roots: readonly string[]): Promise<string | undefined> {
  if (isAbsolute(path)) return resolve(path);
  for (const root of roots) {
    const candidate = join(root, normalizeRelativePath(path));
    if (await fileExists(candidate)) return candidate;
  }
  return undefined;
}

let turns = 0;

/** A picture of the work, of its records or of the program itself, as a page can show it. */
export async function readImageDataUrl(
  projectId: string,
  imagePath: string,
  budget = MAX_IMAGE_BYTES,
): Promise<string> {
  const project = await requireProject(projectId);
  const roots = [
    await resolveProjectPath(project),
    project.folderPath,
    projectStateRoot(projectId),
    appRootPath(),
  ];
  const path = await findImage(imagePath, roots);
  if (!path) throw new Error(`Image not found: ${imagePath}`);
  const allowed = [...roots, ...(await Promise.all(roots.map(realPathOf)))];
  const isAllowed = (target: string) => allowed.some((root) => isInside(root, target));
  // A path in somebody's text may name another machine: Windows signs in there as soon as it looks for the file.
  // And a link in a folder may lead anywhere.
  if (!isAllowed(path) || !isAllowed(await realPathOf(path))) {
    throw new Error(`Image path escapes project folder: ${imagePath}`);
  }
  const mimeType = imageMimeType(path);
  if (!mimeType) throw new Error(`Unsupported image type: ${imagePath}`);
  const details = await stat(path);
  if (!details.isFile()) throw new Error(`Not an image file: ${imagePath}`);
  if (details.size > MAX_IMAGE_BYTES) {
    throw new Error(`Image is too large to preview: ${imagePath}`);
  }
  const isFit = details.size <= budget || mimeType === 'image/gif';
  const fit = async () => fitImage(await checkImage(await readFile(path)), budget);
  // Of hundreds that a page asks for at once, few are in memory. A document waits for no tiles of a conversation.
  const lane = `picture of ${budget}, ${turns++ % 4}`;
  const small = isFit ? undefined : await inTurn(lane, fit).catch(() => undefined);
  const text = small ? Buffer.from(small.bytes).toString('base64') : await readFile(path, 'base64');
  return `data:${small?.mimeType ?? mimeType};base64,${text}`;
}

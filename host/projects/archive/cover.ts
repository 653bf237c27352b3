import { readFile, stat } from 'node:fs/promises';
import { extname, join } from 'node:path';
import { textOf } from '../../../shared/jsonValues';
import { messageOf } from '../../../shared/messageOf';
import { normalizeSlashes } from '../../../shared/paths';
import { checkImage } from '../../disk/imageBytes';
import { isInside } from '../../disk/projectPaths';

const COVER_IMAGE_EXTENSIONS = ['.png', '.jpg', '.jpeg', '.webp', '.gif'];

/** The path of a cover image in its usual form, when it could lie inside the project. */
export function normalizeDomainCover(value: unknown): string | undefined {
  const path = normalizeSlashes(textOf(value) ?? '');
  if (!path || /^\/|^[a-z]:/i.test(path) || path.split('/').includes('..')) return undefined;
  return path;
}

/** The path of a cover, when it names an image file of the project. */
export async function resolveCoverSource(
  root: string,
  declared: unknown,
): Promise<string | undefined> {
  const path = normalizeDomainCover(declared);
  if (!path || !COVER_IMAGE_EXTENSIONS.includes(extname(path).toLowerCase())) return undefined;
  const file = join(root, path);
  if (!isInside(root, file)) return undefined;
  const status = await stat(file).catch(() => undefined);
  return status?.isFile() ? path : undefined;
}

/** Why the window could not show a cover. */
export async function findCoverFault(root: string, declared: unknown): Promise<string | undefined> {
  const path = await resolveCoverSource(root, declared);
  if (!path) return '项目里没有这个图片文件，或它不是 PNG、JPG、WebP、GIF';
  return readFile(join(root, path))
    .then((bytes) => checkImage(bytes))
    .then(() => undefined, messageOf);
}

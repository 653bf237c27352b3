import { stat } from 'node:fs/promises';
import { extname, isAbsolute, join, relative } from 'node:path';
import { textOf } from '../../../shared/jsonValues';

const COVER_IMAGE_EXTENSIONS = ['.png', '.jpg', '.jpeg', '.webp', '.gif'];

/** The path of a cover image in its usual form, when it could lie inside the project. */
export function normalizeDomainCover(value: unknown): string | undefined {
  const path = textOf(value)
    ?.replaceAll('\\', '/')
    .replace(/^\.\/+/, '');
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
  const inside = relative(root, file);
  if (inside.startsWith('..') || isAbsolute(inside)) return undefined;
  const status = await stat(file).catch(() => undefined);
  return status?.isFile() ? path : undefined;
}

import { randomUUID } from 'node:crypto';
import { copyFile, readFile, rm, stat } from 'node:fs/promises';
import { basename, isAbsolute, join, parse, relative, resolve } from 'node:path';
import { isFilledText, isRecord, listOf } from '../../shared/jsonValues';
import { fileExists } from '../disk/existence';
import { renameReleased } from '../disk/onceReleased';
import { readManifest } from './sourcePackage';
import { librarySourceDir, withSourcePaths } from './sourcePaths';
import {
  describeLibraryWriteFailure,
  ensureLibraryDirectory,
  toDocument,
  writeLibraryFile,
} from './writeFailures';

const MOST_NAMES = 1000;

export function isLibrarySourceCopy(bookRoot: string, path: string): boolean {
  const inside = relative(librarySourceDir(bookRoot), resolve(path));
  return inside !== '' && !inside.startsWith('..') && !isAbsolute(inside);
}

/** Whether two files hold the same; of two sizes they cannot. */
export async function holdTheSame(left: string, right: string): Promise<boolean> {
  if (resolve(left) === resolve(right)) return true;
  const [a, b] = await Promise.all([left, right].map((path) => stat(path).catch(() => undefined)));
  if (!a || !b || a.size !== b.size) return false;
  const [one, other] = await Promise.all([left, right].map((path) => readFile(path)));
  return (one as Buffer).equals(other as Buffer);
}

/** Puts a copy of an uploaded file into the book, unless the book has it already. */
export async function copySourceIntoLibrary(bookRoot: string, uploaded: string): Promise<string> {
  const source = resolve(uploaded);
  if (isLibrarySourceCopy(bookRoot, source)) return source;
  const folder = librarySourceDir(bookRoot);
  await ensureLibraryDirectory(folder, '创建源文本副本目录');
  const { base = '', name, ext } = parse(basename(source) || '原文.txt');
  for (let n = 1; n <= MOST_NAMES; n++) {
    const target = join(folder, n === 1 ? base : `${name}-${n}${ext}`);
    if (await fileExists(target)) {
      if (await holdTheSame(source, target)) return target;
      continue;
    }
    // A copy that breaks off must not stand there as the book's text.
    const unfinished = join(folder, `.${randomUUID()}.tmp`);
    try {
      await copyFile(source, unfinished);
      await renameReleased(unfinished, target);
    } catch (error) {
      const isFull = (error as NodeJS.ErrnoException).code === 'ENOSPC';
      throw isFull ? describeLibraryWriteFailure(error, target, '复制原文') : error;
    } finally {
      await rm(unfinished, { force: true });
    }
    return target;
  }
  throw new Error(`无法为 ${base} 在书库的「原文」里找到可用的副本名。`);
}

/**
 * Books of older versions name the author's own files as their source. Takes those that are still
 * there into the library, and answers whether anything has changed.
 */
export async function ensureLibrarySourceCopies(bookRoot: string): Promise<boolean> {
  const manifest = await readManifest(bookRoot);
  if (!isRecord(manifest.book)) return false;
  const moved = new Map<unknown, string>();
  for (const path of listOf(manifest.book.sourcePaths)) {
    if (!isFilledText(path) || isLibrarySourceCopy(bookRoot, path)) continue;
    if (!(await fileExists(path))) continue;
    const copy = await copySourceIntoLibrary(bookRoot, path).catch(() => undefined);
    if (copy) moved.set(path, copy);
  }
  if (moved.size === 0) return false;
  const changed = withSourcePaths(manifest, (path) => moved.get(path) ?? path);
  return writeLibraryFile(
    join(bookRoot, 'manifest.json'),
    toDocument(changed),
    '写入章节索引',
  ).then(
    () => true,
    () => false,
  );
}

/**
 * Puts the cleaned texts in the place of the book's copies, and answers how many. Whatever happens, a
 * copy is whole: the old one or the new one. Files outside the library are the author's own.
 */
export async function rewriteLibrarySourceCopies(
  bookRoot: string,
  copies: readonly string[],
  cleanedFolder: string,
): Promise<number> {
  let count = 0;
  for (const [index, copy] of copies.entries()) {
    if (!isLibrarySourceCopy(bookRoot, copy)) continue;
    const cleaned = join(cleanedFolder, `${index}.txt`);
    if (!(await fileExists(cleaned))) {
      throw new Error(`清洗后正文缺失（第 ${index + 1} 份），「原文/」里的副本没有被改写。`);
    }
    const staged = `${copy}.cleaning`;
    await copyFile(cleaned, staged);
    await renameReleased(staged, copy);
    count++;
  }
  return count;
}

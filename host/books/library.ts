import { readdir } from 'node:fs/promises';
import { isAbsolute, join, win32 } from 'node:path';
import { inTurn } from '../../shared/inTurn';
import { bookDeconRoot } from '../projects/stateRoots';

export const SOURCE_COPY_DIR = '原文';
export const CLEAN_OUT_DIR = '.clean-out';
export const RUNS_DIR = '.deconstruction';
/** Folders of a book that the splitter or the library made, never the agent. */
export const SOURCE_PACKAGE_DIRS: ReadonlySet<string> = new Set(['chapters', SOURCE_COPY_DIR]);

export const INDEX_FILE = '合并章节索引.json';
export const BATCH_PLAN_FILE = '批次计划.json';
export const RENUMBERINGS_FILE = '章号变动.json';
export const CONFIG_FILE = '拆解配置.json';

export const bookLibraryRoot = bookDeconRoot;

export const isHiddenName = (name: string): boolean => name.startsWith('.');

/** Whether a name can stand for one folder below another. */
const isOneName = (name: string) => !/[/\\]|\.\./.test(name);

export const isFolderName = (name: unknown): name is string =>
  typeof name === 'string' && name !== '' && name !== '.' && isOneName(name);

export function isSafeBookName(value: unknown): value is string {
  if (typeof value !== 'string') return false;
  const name = value.trim();
  if (name === '' || isHiddenName(name) || !isOneName(name)) return false;
  return !isAbsolute(name) && !win32.isAbsolute(name);
}

/** The folder of a book, whose name is also its id. */
export function bookRootPath(bookName: string): string {
  if (!isSafeBookName(bookName)) throw new Error(`非法书名：${bookName}`);
  return join(bookLibraryRoot(), bookName);
}

export function resolveBookPaths(bookName: string) {
  const bookRoot = bookRootPath(bookName);
  return {
    bookRoot,
    indexPath: join(bookRoot, INDEX_FILE),
    batchPlanPath: join(bookRoot, BATCH_PLAN_FILE),
    configPath: join(bookRoot, CONFIG_FILE),
  };
}

/** The names of the folders in a folder; one that cannot be listed has none. */
export async function foldersIn(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  return entries.filter((entry) => entry.isDirectory()).map(({ name }) => name);
}

/** The books that have a folder. What others have put there under an odd name is none. */
export const bookNames = async (): Promise<string[]> =>
  (await foldersIn(bookLibraryRoot())).filter(isSafeBookName);

/**
 * All that changes a book's records takes turns: imports, cleanings, runs, scans and deletions. Nothing
 * that was called inside a turn may ask for another one.
 */
export const inBookTurn = <T>(bookName: string, change: () => Promise<T>): Promise<T> =>
  inTurn(`book:${bookName}`, change);

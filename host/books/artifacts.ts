import { readFile } from 'node:fs/promises';
import { dirname, join, resolve, sep } from 'node:path';
import type { DeconstructionArtifact } from '../../shared/records/deconstruction';
import { desktop } from '../desktop/port';
import { isFolder } from '../disk/existence';
import { LEDGER_FILE_NAME } from './ledgerFile';
import {
  BATCH_PLAN_FILE,
  bookRootPath,
  CLEAN_OUT_DIR,
  CONFIG_FILE,
  INDEX_FILE,
  isFolderName,
  RENUMBERINGS_FILE,
  RUNS_DIR,
  SOURCE_PACKAGE_DIRS,
} from './library';
import { walkFilled } from './textFiles';

/** Folders that hold no results, wherever they lie. */
const ARTIFACT_SKIP_DIRS: ReadonlySet<string> = new Set([
  RUNS_DIR,
  ...SOURCE_PACKAGE_DIRS,
  CLEAN_OUT_DIR,
  '_temp',
]);

const LIBRARY_FILES: ReadonlySet<string> = new Set([
  'manifest.json',
  INDEX_FILE,
  '指纹.json',
  BATCH_PLAN_FILE,
  RENUMBERINGS_FILE,
  '章节索引.json',
  CONFIG_FILE,
  LEDGER_FILE_NAME,
]);

const collator = new Intl.Collator('zh-Hans-CN');

/** The results of one run, or of all runs of the book. */
export async function listDeconstructionArtifacts(
  bookName: string,
  versionDir?: string,
): Promise<DeconstructionArtifact[]> {
  const bookRoot = bookRootPath(bookName);
  const root = isFolderName(versionDir) ? join(bookRoot, versionDir) : bookRoot;
  const entries = await walkFilled(root, ARTIFACT_SKIP_DIRS);
  return entries
    .filter(({ name, isFolder }) => isFolder || !LIBRARY_FILES.has(name))
    .map(({ path, name, isFolder }) => ({ path, title: name, isDirectory: isFolder }))
    .sort((a, b) => collator.compare(a.path, b.path));
}

const NOT_COUNTED: ReadonlySet<string> = new Set([...ARTIFACT_SKIP_DIRS, '_meta']);

export const countArtifactFiles = async (versionDir: string): Promise<number> =>
  (await walkFilled(versionDir, NOT_COUNTED)).filter(({ isFolder }) => !isFolder).length;

function pathInBook(bookName: string, relPath: string): string {
  const bookRoot = resolve(bookRootPath(bookName));
  const path = resolve(bookRoot, relPath);
  if (path !== bookRoot && !path.startsWith(bookRoot + sep)) {
    throw new Error(`非法路径：${relPath}`);
  }
  return path;
}

export const readBookArtifact = async (bookName: string, relPath: string): Promise<string> =>
  readFile(pathInBook(bookName, relPath), 'utf8');

/** Shows a folder of the book, or the one that a file lies in. */
export async function openBookArtifactFolder(bookName: string, relPath = ''): Promise<boolean> {
  const target = pathInBook(bookName, relPath);
  const folder = (await isFolder(target)) ? target : dirname(target);
  if (!(await isFolder(folder))) throw new Error(`文件夹不存在：${folder}`);
  const failure = await desktop.shell.openPath(folder);
  if (failure) throw new Error(`打开文件夹失败：${failure}`);
  return true;
}

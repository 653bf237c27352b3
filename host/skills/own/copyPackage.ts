import { constants, type Stats } from 'node:fs';
import { type FileHandle, lstat, mkdir, open, readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { fileExists } from '../../disk/existence';
import { UnsafeArchiveError, unpackZip } from '../../packages/unpackZip';
import {
  budget,
  excluded,
  PACKAGE_LIMITS,
  type PackageBudget,
  safePackagePath,
} from './packageRules';

/** A file that has no other name elsewhere. */
export const isPlainFile = (stats: Stats): boolean => stats.isFile() && stats.nlink === 1;

const READ_ONLY = constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0);

async function copyBytes(
  source: FileHandle,
  target: FileHandle,
  count: (bytes: number) => void,
): Promise<void> {
  for await (const bytes of source.createReadStream({ autoClose: false })) {
    count(bytes.length);
    await target.write(bytes);
  }
}

async function copyFile(
  from: string,
  to: string,
  { path, counted }: { readonly path: string; readonly counted: PackageBudget },
): Promise<void> {
  const source = await open(from, READ_ONLY);
  try {
    const stats = await source.stat();
    if (!isPlainFile(stats) || stats.size > PACKAGE_LIMITS.file) {
      throw new Error(`文件已变化：${path}`);
    }
    const target = await open(to, 'wx');
    try {
      let size = 0;
      await copyBytes(source, target, (bytes) => {
        counted.bytes(bytes);
        size += bytes;
        if (size > PACKAGE_LIMITS.file) throw new Error(`单文件体积超限：${path}`);
      });
      // Said anew: the mode that a file is made with passes the mask of this process.
      await target.chmod(stats.mode & 0o777);
    } finally {
      await target.close();
    }
  } finally {
    await source.close();
  }
}

/** Copies a skill's folder, and answers what was left out. What was written before a refusal stays. */
export async function copySkillDirectory(source: string, target: string): Promise<string[]> {
  const counted = budget();
  const warnings: string[] = [];

  const visit = async (path: string): Promise<void> => {
    const from = join(source, path);
    const to = join(target, path);
    counted.entry('目录条目过多。');
    const stats = await lstat(from);
    if (stats.isSymbolicLink()) throw new Error(`不支持符号链接：${path || source}`);
    if (path && excluded(path)) {
      warnings.push(`已忽略 ${path}`);
      return;
    }
    if (path) safePackagePath(path);
    if (stats.isDirectory()) {
      await mkdir(to, { recursive: true });
      for (const name of (await readdir(from)).sort()) await visit(path ? `${path}/${name}` : name);
    } else if (isPlainFile(stats)) {
      counted.file(path, stats.size);
      await copyFile(from, to, { path, counted });
    } else throw new Error(`不支持链接或特殊文件：${path}`);
  };
  await visit('');
  return warnings;
}

const refusals: Readonly<Record<UnsafeArchiveError['reason'], string>> = {
  name: '包内路径不安全或不兼容 Windows：',
  kind: '不支持加密包、链接或特殊文件：',
  damage: 'ZIP 文件校验失败：',
};

/** Unpacks a skill, and answers what was left out. What was written before a refusal stays. */
export async function extractSkillZip(source: string, target: string): Promise<string[]> {
  if ((await stat(source)).size > PACKAGE_LIMITS.zip) throw new Error('ZIP 超过 50 MiB。');
  const counted = budget();
  const warnings: string[] = [];
  const sizes = new Map<string, number>();
  await unpackZip(source, target, {
    accept({ path, isFolder, size }) {
      counted.entry('ZIP 条目过多。');
      safePackagePath(path);
      if (excluded(path)) {
        warnings.push(`已忽略 ${path}`);
        return false;
      }
      if (!isFolder) counted.file(path, size);
      return true;
    },
    count(bytes, { path }) {
      counted.bytes(bytes);
      const size = (sizes.get(path) ?? 0) + bytes;
      sizes.set(path, size);
      if (size > PACKAGE_LIMITS.file) throw new Error(`单文件体积超限：${path}`);
    },
  }).catch((error) => {
    if (!(error instanceof UnsafeArchiveError)) throw error;
    throw new Error(`${refusals[error.reason]}${error.path}`, { cause: error });
  });
  return warnings;
}

const holdsSkill = async (folder: string) =>
  (await fileExists(join(folder, 'SKILL.md'))) || fileExists(join(folder, 'skill.json'));

/** The folder itself, or the only one in it: archives often hold the folder that was packed. */
export async function findSkillRoot(root: string): Promise<string> {
  if (await holdsSkill(root)) return root;
  const [only, ...others] = await readdir(root);
  if (only && others.length === 0 && (await holdsSkill(join(root, only)))) return join(root, only);
  throw new Error('未找到唯一技能入口。请选择包含 SKILL.md 或 skill.json 的单个技能目录。');
}

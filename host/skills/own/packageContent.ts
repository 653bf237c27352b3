import { createHash } from 'node:crypto';
import { lstat, readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { SkillPackageInspection } from '../../../shared/records/userSkill';
import { isPlainFile } from './copyPackage';
import { budget, safePackagePath } from './packageRules';

export type PackageFiles = SkillPackageInspection['files'];

interface FoundFile {
  readonly path: string;
  readonly size: number;
  readonly mode: number;
  readonly changedAt: number;
}

/** Every file below the folder, in one order on all systems. Anything but plain files is refused. */
export async function* walkPackage(
  root: string,
  isLeftOut: (name: string) => boolean = () => false,
): AsyncGenerator<FoundFile> {
  const counted = budget();
  async function* visit(folder: string): AsyncGenerator<FoundFile> {
    for (const name of (await readdir(join(root, folder))).sort()) {
      if (isLeftOut(name)) continue;
      const path = folder ? `${folder}/${name}` : name;
      counted.entry('目录条目过多。');
      const stats = await lstat(join(root, safePackagePath(path)));
      if (stats.isDirectory()) yield* visit(path);
      else if (isPlainFile(stats)) {
        counted.file(path, stats.size);
        counted.bytes(stats.size);
        yield { path, size: stats.size, mode: stats.mode, changedAt: stats.mtimeMs };
      } else throw new Error(`不支持链接或特殊文件：${path}`);
    }
  }
  yield* visit('');
}

/** What a package holds, and the one name of exactly that content. */
export async function readPackageFiles(
  root: string,
  isLeftOut?: (name: string) => boolean,
): Promise<{ readonly files: PackageFiles; readonly digest: string }> {
  const digest = createHash('sha256');
  const files: PackageFiles[number][] = [];
  for await (const { path, size, mode } of walkPackage(root, isLeftOut)) {
    const bytes = await readFile(join(root, path));
    if (bytes.length !== size) throw new Error(`文件在校验时发生变化：${path}`);
    digest.update(JSON.stringify([path, mode & 0o111, size])).update(bytes);
    files.push({ path, size });
  }
  return { files, digest: digest.digest('hex') };
}

/** A text of the package as every system reads it. */
export async function readPackageText(root: string, path: string): Promise<string> {
  const bytes = await readFile(join(root, path));
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes).replaceAll('\r\n', '\n');
  } catch (cause) {
    throw new Error(`请将文件另存为 UTF-8 编码后重试：${path}`, { cause });
  }
}

import { createHash } from 'node:crypto';
import { mkdtemp, readdir, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileExists } from '../disk/existence';
import { removeFolder } from '../disk/onceReleased';
import { download } from './download';
import { MOST_PER_FILE, unpackPackage } from './unpackPackage';

const TIMEOUT_MS = 120_000;

interface PackageSource {
  readonly address: URL;
  /** SHA-256 in hexadecimal, with or without its name before it; absent where nobody gave one. */
  readonly checksum?: string;
  /** What the author calls it. */
  readonly kind: string;
  readonly temporaryName: string;
  /** The package's own folder holds one of these files. */
  readonly markers: readonly string[];
  readonly mismatch: string;
  readonly noMarker: string;
}

const isSame = (bytes: Buffer, checksum: string) =>
  createHash('sha256').update(bytes).digest('hex') ===
  checksum
    .trim()
    .toLowerCase()
    .replace(/^sha256[:-]/, '');

const holdsOneOf = async (folder: string, markers: readonly string[]) =>
  (await Promise.all(markers.map((name) => fileExists(join(folder, name))))).includes(true);

/** The top, or the first folder right below it. */
async function findRoot(top: string, { markers, noMarker }: PackageSource): Promise<string> {
  const below = (await readdir(top, { withFileTypes: true })).filter((entry) =>
    entry.isDirectory(),
  );
  for (const folder of [top, ...below.map(({ name }) => join(top, name))]) {
    if (await holdsOneOf(folder, markers)) return folder;
  }
  throw new Error(noMarker);
}

/** Fetches and unpacks a package for as long as it is used. */
export async function withPackage<T>(
  source: PackageSource,
  use: (root: string, temporary: string) => Promise<T>,
): Promise<T> {
  const { address, checksum, kind } = source;
  const temporary = await mkdtemp(join(tmpdir(), source.temporaryName));
  try {
    const bytes = await download(address, {
      most: MOST_PER_FILE,
      timeoutMs: TIMEOUT_MS,
      tooLarge: `${kind}包超过大小限制。`,
      refused: ({ status, statusText }) => `Download failed ${status}: ${statusText}`,
    });
    if (checksum && !isSame(bytes, checksum)) throw new Error(source.mismatch);
    const archive = join(temporary, 'package.zip');
    const top = join(temporary, 'extract');
    await writeFile(archive, bytes);
    await unpackPackage(archive, top, {
      tooLarge: `${kind}包解压规模超过限制。`,
      unsafe: `${kind}包包含不安全路径或符号链接。`,
    });
    return await use(await findRoot(top, source), temporary);
  } finally {
    await removeFolder(temporary).catch(() => {});
  }
}

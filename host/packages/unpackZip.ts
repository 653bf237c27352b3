import { isUtf8 } from 'node:buffer';
import { mkdir, open } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { crc32 } from 'node:zlib';
import {
  type Entry,
  getFileNameLowLevel,
  openPromise,
  validateFileName,
  type ZipFile,
} from 'yauzl';

/** Something in an archive, as its table of contents describes it. */
export interface PackedEntry {
  /** Relative, with "/" between the folders; that of a folder ends without one. */
  readonly path: string;
  readonly isFolder: boolean;
  /** In bytes, as the archive claims. */
  readonly size: number;
}

/** An archive that cannot be meant well, or arrived damaged. */
export class UnsafeArchiveError extends Error {
  constructor(
    readonly path: string,
    readonly reason: 'name' | 'kind' | 'damage',
  ) {
    super(`ZIP 中有不安全或损坏的内容：${path}`);
  }
}

export interface UnpackRules {
  /** Hears of each entry before anything of it is written; false leaves it out, a throw refuses all. */
  accept(entry: PackedEntry): boolean;
  /** Under which path an entry is written, where it is not its own. */
  placeOf?(path: string): string;
  /** Hears how many bytes have come, since an archive may claim less than it holds. */
  count?(bytes: number, entry: PackedEntry): void;
}

const TYPE = 0o170000;
const FOLDER = 0o040000;
const FILE = 0o100000;
const UTF8_NAME = 0x800;
const UNICODE_PATH = 0x7075;

/** The reader's own complaints say, in English, that the archive is broken; those of the disk have a code. */
function asDamage(error: NodeJS.ErrnoException, path: string): Error {
  const isOfArchive = !error.code || error.code.startsWith('Z_');
  return isOfArchive ? new UnsafeArchiveError(path, 'damage') : error;
}

/** Some systems write Chinese names in their own encoding and say nothing of it. */
function nameOf({ fileNameRaw, generalPurposeBitFlag, extraFields }: Entry): string {
  const isNamed =
    generalPurposeBitFlag & UTF8_NAME || extraFields.some(({ id }) => id === UNICODE_PATH);
  if (isNamed) return getFileNameLowLevel(generalPurposeBitFlag, fileNameRaw, extraFields, true);
  return new TextDecoder(isUtf8(fileNameRaw) ? 'utf-8' : 'gb18030').decode(fileNameRaw);
}

function describe(entry: Entry): PackedEntry {
  const name = nameOf(entry);
  if (name.includes('\\') || name.includes('\0') || validateFileName(name)) {
    throw new UnsafeArchiveError(name, 'name');
  }
  const isFolder = name.endsWith('/');
  const type = (entry.externalFileAttributes >>> 16) & TYPE;
  if (entry.isEncrypted() || (type !== 0 && type !== (isFolder ? FOLDER : FILE))) {
    throw new UnsafeArchiveError(name, 'kind');
  }
  return { path: name.replace(/\/$/, ''), isFolder, size: entry.uncompressedSize };
}

async function writeEntry(
  archive: ZipFile,
  entry: Entry,
  described: PackedEntry,
  { folder, rules }: { readonly folder: string; readonly rules: UnpackRules },
): Promise<void> {
  const target = join(folder, rules.placeOf?.(described.path) ?? described.path);
  await mkdir(dirname(target), { recursive: true });
  const stream = await archive.openReadStreamPromise(entry).catch((error) => {
    throw asDamage(error, described.path);
  });
  let damage: Error | undefined;
  stream.once('error', (error) => {
    damage = asDamage(error, described.path);
  });
  const file = await open(target, 'wx');
  let size = 0;
  let sum = 0;
  try {
    for await (const bytes of stream) {
      size += bytes.length;
      sum = crc32(bytes, sum);
      rules.count?.(bytes.length, described);
      await file.write(bytes);
    }
    // Said anew: the mode that a file is made with passes the mask of this process.
    await file.chmod((entry.externalFileAttributes >>> 16) & 0o777 || 0o644);
  } catch (error) {
    throw damage ?? error;
  } finally {
    await file.close();
  }
  if (size !== entry.uncompressedSize || sum !== entry.crc32) {
    throw new UnsafeArchiveError(described.path, 'damage');
  }
}

/** What of the archive is wanted, known before anything of it is written. */
async function chooseEntries(archive: ZipFile, path: string, { accept }: UnpackRules) {
  const chosen: { readonly entry: Entry; readonly described: PackedEntry }[] = [];
  const entries = archive.eachEntry()[Symbol.asyncIterator]();
  const next = () =>
    entries.next().catch((error) => {
      throw asDamage(error, basename(path));
    });
  for (let step = await next(); !step.done; step = await next()) {
    const described = describe(step.value);
    if (accept(described) && !described.isFolder) chosen.push({ entry: step.value, described });
  }
  return chosen;
}

/**
 * Unpacks an archive into a folder of its own, one entry at a time. Links, devices and names that lead
 * elsewhere are refused before anything is written. What was written before a later refusal stays: the
 * caller clears the folder away.
 */
export async function unpackZip(path: string, folder: string, rules: UnpackRules): Promise<void> {
  const archive = await openPromise(path, { decodeStrings: false, autoClose: false }).catch(
    (error) => {
      throw asDamage(error, basename(path));
    },
  );
  try {
    for (const { entry, described } of await chooseEntries(archive, path, rules)) {
      await writeEntry(archive, entry, described, { folder, rules });
    }
  } finally {
    archive.close();
  }
}

import { createHash, hash } from 'node:crypto';
import { join } from 'node:path';
import { excludedProjectDirectoryNames } from '../../constants';
import { isLogArchive, isPieceOfText, isText, isUnfinishedDocument } from '../documents';
import { readEntriesSync } from '../folderEntries';
import { readPages } from './readPages';
import { textKeeper } from './textKeeper';
import { isTraditional } from './traditional';

export interface FileDigest {
  /** SHA-256 of all bytes. */
  readonly hash: string;
  readonly size: number;
  /** When the disk says that it was written. */
  readonly mtimeMs?: number;
  /** Whether it is text in UTF-8. Nobody looks into a file that still has its known digest. */
  readonly isText: boolean;
  /** Whether it is in traditional characters; undefined where too little tells. */
  readonly isTraditional?: boolean | undefined;
  /**
   * The text in UTF-8, only when it is not too long and can be written back without loss. As bytes
   * it stays out of the way of the host's memory management, which would hold up the windows.
   */
  readonly text?: Uint8Array<ArrayBuffer>;
}

/** Longer texts are no chapters, and the record of a run holds none of them. */
export const MAX_KEPT_BYTES = 256 * 1024;
const OWN_FOLDERS = ['.quenda', '.dorvane', '.git'];

/** What the system and word processors put beside documents while somebody looks at them. */
const LEFT_BESIDE = /^(?:\.DS_Store|desktop\.ini|Thumbs\.db|~\$.*|\.~.*|~.*\.tmp)$/i;

const isCompared = (name: string): boolean =>
  !OWN_FOLDERS.includes(name) &&
  !excludedProjectDirectoryNames.has(name) &&
  !isUnfinishedDocument(name) &&
  !LEFT_BESIDE.test(name) &&
  // Its author may pack it while the agent works.
  !isLogArchive(name);

/** Whether a run's changes of a file count: those of tools and caches are nobody's words. */
export const isComparedPath = (path: string): boolean => path.split('/').every(isCompared);

/** The files that a run may change, and the folders that cannot be listed. Links are not followed. */
export function listCompared(root: string, prefix = ''): string[] {
  try {
    return readEntriesSync(join(root, prefix)).flatMap(({ name, isFile, isFolder }) => {
      if (!isCompared(name)) return [];
      const path = `${prefix}${name}`;
      if (isFolder) return listCompared(root, `${path}/`);
      return isFile ? [path] : [];
    });
  } catch {
    return [prefix];
  }
}

/** The folders in which a run may put files, also the empty ones. */
export function listFoldersCompared(root: string, prefix = ''): string[] {
  try {
    return readEntriesSync(join(root, prefix)).flatMap(({ name, isFolder }) => {
      const path = `${prefix}${name}`;
      return isFolder && isCompared(name) ? [path, ...listFoldersCompared(root, `${path}/`)] : [];
    });
  } catch {
    return [];
  }
}

/** The digest of a file that holds just these bytes. */
export function digestBytes(bytes: Uint8Array): FileDigest {
  const isWhole = isText(bytes);
  return {
    hash: createHash('sha256').update(bytes).digest('hex'),
    size: bytes.length,
    isText: isWhole,
    text: isWhole && bytes.length <= MAX_KEPT_BYTES ? new Uint8Array(bytes) : undefined,
  };
}

const digestFile = (
  path: string,
  known: string | undefined,
  keep: ReturnType<typeof textKeeper>,
): FileDigest | undefined =>
  readPages(path, (readOn, { mtimeMs }) => {
    const bytes = readOn();
    if (bytes.length > MAX_KEPT_BYTES) return { ...digestLongFile(bytes, readOn), mtimeMs };
    // In one step: for a short text, making ready to go on takes longer than the digest itself.
    const digest = hash('sha256', bytes);
    const isNew = digest !== known && isText(bytes);
    return {
      hash: digest,
      size: bytes.length,
      mtimeMs,
      isText: isNew,
      isTraditional: isNew ? isTraditional(bytes) : undefined,
      text: isNew ? keep(bytes) : undefined,
    };
  });

function digestLongFile(first: Buffer, readOn: () => Buffer): FileDigest {
  const digest = createHash('sha256');
  let size = 0;
  let isWhole = true;
  for (let bytes = first; bytes.length > 0; bytes = readOn()) {
    digest.update(bytes);
    size += bytes.length;
    isWhole &&= isPieceOfText(bytes);
  }
  return { hash: digest.digest('hex'), size, isText: isWhole };
}

/** A file that still has its `known` digest comes without its text. */
export function digestFiles(
  root: string,
  paths: readonly string[],
  known: readonly (string | undefined)[],
): (FileDigest | undefined)[] {
  const keep = textKeeper();
  return paths.map((path, index) => digestFile(join(root, path), known[index], keep));
}

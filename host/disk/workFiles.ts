import { parseJson } from '../../shared/jsonValues';
import { SKILL_DRAFTS_FOLDER } from '../../shared/wordCounts';
import { inThread, inThreads } from './threads/inThread';
import type { FileDetails, FilePaths } from './threads/walk';

// For those who read much of a work: its disk may fall silent meanwhile, and then only threads of its
// own wait for it, not the few that carry every file call of the host.

/** Every document of the work, depth first, and whether these are all. */
export async function listWorkFiles(folder: string, limit?: number): Promise<FilePaths> {
  const { paths, ...rest } = await inThread('walk', folder, limit);
  return { ...rest, paths: paths.filter((path) => !path.startsWith(`${SKILL_DRAFTS_FOLDER}/`)) };
}

/** What the disk tells of each file, in the order of the paths. */
export const describeWorkFiles = (
  folder: string,
  paths: readonly string[],
): Promise<(FileDetails | undefined)[]> =>
  inThreads(paths, (part) => inThread('describeFiles', folder, part));

/** A whole file, or no more than its beginning. */
export async function readWorkFile(
  folder: string,
  path: string,
  maxBytes?: number,
): Promise<Buffer> {
  const { buffer, byteOffset, byteLength } = await inThread('readBytes', folder, path, maxBytes);
  return Buffer.from(buffer, byteOffset, byteLength);
}

/** Null stands for a missing, unreadable or damaged file alike. */
export const readWorkJson = (folder: string, path: string): Promise<unknown> =>
  readWorkFile(folder, path).then(
    (bytes) => parseJson(String(bytes).replace(/^\uFEFF/, '')) ?? null,
    () => null,
  );

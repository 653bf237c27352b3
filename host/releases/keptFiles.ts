import { createHash } from 'node:crypto';
import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

export const digestOf = (bytes: Uint8Array): string =>
  createHash('sha256').update(bytes).digest('hex');

/** Files under the names of their contents: what two releases have in common is fetched once. */
export function keptFiles(folder: string) {
  /** None for a file that is missing, half-written or changed. */
  const read = async (digest: string): Promise<Buffer | undefined> => {
    const bytes = await readFile(join(folder, digest)).catch(() => undefined);
    return bytes && digestOf(bytes) === digest ? bytes : undefined;
  };
  return {
    read,
    write: async (digest: string, bytes: Uint8Array): Promise<void> => {
      await mkdir(folder, { recursive: true });
      await writeFile(join(folder, digest), bytes);
    },
    removeOthers: async (wanted: ReadonlySet<string>): Promise<void> => {
      const names = await readdir(folder);
      const others = names.filter((name) => !wanted.has(name));
      await Promise.all(others.map((name) => rm(join(folder, name), { force: true })));
    },
  };
}

import { type FileHandle, open, readFile, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { deserialize, serialize } from 'node:v8';
import { groupBy } from '../../shared/groupBy';
import type { FileDigest } from '../disk/threads/digests';
import { keepLongText } from './longOriginals';
import type { ProjectFileSnapshot } from './snapshots';

/** Written at once: enough to be fast, and little enough to hold nobody up. */
const FILES_AT_ONCE = 100;
/** Between them the agent starts, for which its author waits. */
const PAUSE_MS = 15;

/** Somebody has put one text in the place of another; none stands for no file. */
export interface Replacement {
  readonly path: string;
  readonly found: FileDigest | undefined;
  readonly left: FileDigest | undefined;
}

/** By the files. */
export type Replacements = ReadonlyMap<string, readonly Replacement[]>;

export type KeptSnapshot = ReturnType<typeof keepSnapshot>;

/**
 * Keeps a snapshot on the disk, and what others do to the files from then on: a host may be killed before it has
 * compared anything with it. Long texts lie beside it.
 */
export function keepSnapshot(place: string, snapshot: ProjectFileSnapshot) {
  const folder = dirname(place);
  let file: FileHandle | undefined;
  let isUseless = false;
  /** Each piece stands behind its length. */
  const append = async (piece: unknown) => {
    if (isUseless) return;
    const bytes = serialize(piece);
    const length = Buffer.alloc(4);
    length.writeUInt32LE(bytes.length);
    await file?.appendFile(Buffer.concat([length, bytes]));
  };
  let writing = Promise.resolve();
  const inTurn = (work: () => Promise<void>) => {
    // The work goes on without it, and a full disk needs the room for better things.
    writing = writing.then(work).catch(async () => {
      isUseless = true;
      await rm(place, { force: true }).catch(() => {});
    });
  };
  inTurn(async () => {
    file = await open(place, 'w');
    const entries = [...snapshot];
    await append(entries.length);
    while (entries.length > 0 && !isUseless) {
      await append(entries.splice(0, FILES_AT_ONCE));
      if (entries.length > 0) await pause(PAUSE_MS);
    }
  });
  /** The long texts that lie there only since a file was left with them, and these files. */
  const passing = new Map<string | undefined, string>();
  return {
    note(replacement: Replacement): void {
      const { path, found, left } = replacement;
      inTurn(async () => {
        // Save upon save is one step, and needs no text between its two ends.
        if (found && passing.get(found.hash) === path) {
          await rm(join(folder, found.hash), { force: true });
        } else if (!(await keepLongText(found, folder))) passing.delete(found?.hash);
        if (await keepLongText(left, folder)) passing.set(left?.hash, path);
        else passing.delete(left?.hash);
        await append(replacement);
      });
    },
    /** Once all long texts lie there that were noted, as far as there is room. */
    written: () => writing,
    async end() {
      isUseless = true;
      await writing;
      await file?.close();
      await rm(place, { force: true });
    },
  };
}

/** What was kept, as far as a killed host has come. None when the snapshot is not whole. */
export async function readKeptSnapshot(
  place: string,
): Promise<{ before: ProjectFileSnapshot; steps: Replacements } | undefined> {
  const bytes = await readFile(place).catch(() => Buffer.alloc(0));
  const pieces: unknown[] = [];
  try {
    for (let at = 0; at < bytes.length; ) {
      const begin = at + 4;
      at = begin + bytes.readUInt32LE(at);
      pieces.push(deserialize(bytes.subarray(begin, at)));
    }
  } catch {
    // The last piece is not whole, or after a power cut there are zeros.
  }
  const [count, ...rest] = pieces;
  const before: ProjectFileSnapshot = new Map(rest.filter(Array.isArray).flat());
  const steps = rest.filter((piece): piece is Replacement => !Array.isArray(piece));
  return before.size === count ? { before, steps: groupBy(steps, ({ path }) => path) } : undefined;
}

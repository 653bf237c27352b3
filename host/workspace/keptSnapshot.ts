import { type FileHandle, open, readFile, rm } from 'node:fs/promises';
import { dirname } from 'node:path';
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

/** What somebody else than a run did to a file: what stood there, and what stood there afterwards. */
export interface OthersStep {
  readonly path: string;
  readonly found: FileDigest | undefined;
  readonly left: FileDigest | undefined;
}

/** By the files. */
export type OthersSteps = ReadonlyMap<string, readonly OthersStep[]>;

export interface KeptSnapshot {
  note(step: OthersStep): void;
  /** Once all that was noted lies on the disk, as far as there is room. */
  written(): Promise<void>;
  end(): Promise<void>;
}

/**
 * Keeps a snapshot on the disk, and what others do to the files from then on: a host may be killed before it has
 * compared anything with it. Long texts lie beside it.
 */
export function keepSnapshot(place: string, snapshot: ProjectFileSnapshot): KeptSnapshot {
  let file: FileHandle | undefined;
  let isUseless = false;
  let writing = Promise.resolve();
  const write = (work: () => Promise<unknown>) => {
    writing = writing
      .then(async () => {
        if (!isUseless) await work();
      })
      // The work goes on without it, and a full disk needs the room for better things.
      .catch(async () => {
        isUseless = true;
        await rm(place, { force: true }).catch(() => {});
      });
  };
  /** Each piece stands behind its length. */
  const append = async (piece: unknown) => {
    const bytes = serialize(piece);
    const length = Buffer.alloc(4);
    length.writeUInt32LE(bytes.length);
    await file?.appendFile(Buffer.concat([length, bytes]));
  };
  write(async () => {
    file = await open(place, 'w');
    const entries = [...snapshot];
    await append(entries.length);
    while (entries.length > 0 && !isUseless) {
      await append(entries.splice(0, FILES_AT_ONCE));
      if (entries.length > 0) await pause(PAUSE_MS);
    }
  });
  return {
    note(step) {
      const keep = (digest?: FileDigest) => () => keepLongText(digest, dirname(place));
      writing = writing.then(keep(step.found)).then(keep(step.left));
      write(() => append(step));
    },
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
): Promise<{ before: ProjectFileSnapshot; steps: OthersSteps } | undefined> {
  const bytes = await readFile(place).catch(() => Buffer.alloc(0));
  const pieces: unknown[] = [];
  for (let at = 4; at <= bytes.length; at += 4) {
    const begin = at;
    at += bytes.readUInt32LE(begin - 4);
    if (at <= bytes.length) pieces.push(deserialize(bytes.subarray(begin, at)));
  }
  const [count, ...rest] = pieces;
  const before: ProjectFileSnapshot = new Map(rest.filter(Array.isArray).flat());
  const steps = rest.filter((piece): piece is OthersStep => !Array.isArray(piece));
  return before.size === count ? { before, steps: groupBy(steps, ({ path }) => path) } : undefined;
}

import { open, readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { createBreather } from '../../../shared/breathe';

/** The format of SQLite's write-ahead logs, where their sums are made of this machine's own words. */
const MAGIC = 0x377f0682;
const HEAD = 32;
const PAGE_HEAD = 24;

type Sums = readonly [number, number];

function addUp(words: Uint32Array, begin: number, end: number, [first, second]: Sums): Sums {
  let a = first;
  let b = second;
  for (let i = begin / 4; i < end / 4; i += 2) {
    a = (a + (words[i] ?? 0) + b) >>> 0;
    b = (b + (words[i + 1] ?? 0) + a) >>> 0;
  }
  return [a, b];
}

interface Changes {
  /** Where in the log each changed page begins, by its number. */
  readonly pages: ReadonlyMap<number, number>;
  readonly pageSize: number;
  /** How many pages the database has after them. */
  readonly size: number;
}

/** What the log says up to its last whole change; none when it cannot be read. */
async function readLog(log: Uint8Array): Promise<Changes | undefined> {
  if (log.length < HEAD) return undefined;
  const view = new DataView(log.buffer, log.byteOffset);
  const words = new Uint32Array(log.buffer, log.byteOffset, Math.floor(log.length / 4));
  const holds = (at: number, [a, b]: Sums) =>
    view.getUint32(at) === a && view.getUint32(at + 4) === b;
  let sums = addUp(words, 0, 24, [0, 0]);
  if (view.getUint32(0) !== MAGIC || !holds(24, sums)) return undefined;
  const pageSize = view.getUint32(8);
  const round: Sums = [view.getUint32(16), view.getUint32(20)];
  const pages = new Map<number, number>();
  let unfinished: [number, number][] = [];
  let size = 0;
  const breathe = createBreather();
  for (let at = HEAD; at + PAGE_HEAD + pageSize <= log.length; at += PAGE_HEAD + pageSize) {
    await breathe();
    const page = at + PAGE_HEAD;
    sums = addUp(words, page, page + pageSize, addUp(words, at, at + 8, sums));
    // Behind its end a log may hold what an earlier round has left.
    if (!holds(at + 8, round) || !holds(at + 16, sums)) break;
    unfinished.push([view.getUint32(at), page]);
    const sizeAfter = view.getUint32(at + 4);
    if (sizeAfter === 0) continue;
    size = sizeAfter;
    for (const [number, place] of unfinished) pages.set(number, place);
    unfinished = [];
  }
  return { pages, pageSize, size };
}

async function mergeLog(database: string): Promise<void> {
  const log = await readFile(`${database}-wal`);
  const changes = await readLog(log);
  if (!changes) return;
  const { pages, pageSize, size } = changes;
  if (size > 0) {
    const file = await open(database, 'r+');
    try {
      for (const [number, place] of pages) {
        const { bytesWritten } = await file.write(log, place, pageSize, (number - 1) * pageSize);
        // A disk that is just full may take a part without a complaint.
        if (bytesWritten < pageSize) throw new Error('The disk is full.');
      }
      await file.truncate(size * pageSize);
      await file.sync();
    } finally {
      await file.close();
    }
  }
  // Only now: until then the log puts right whatever goes wrong here.
  await rm(`${database}-wal`);
  await rm(`${database}-shm`, { force: true });
}

/**
 * Does what the agent program mostly leaves undone when it ends: its databases' logs, several times as
 * large as all else that it keeps of a conversation, go into the databases. No program may have them open.
 */
export async function mergeLogs(home: string): Promise<void> {
  const names = await readdir(home).catch((): string[] => []);
  const logs = names.filter((name) => name.endsWith('.sqlite-wal'));
  await Promise.all(
    logs.map((name) => mergeLog(join(home, name.slice(0, -'-wal'.length))).catch(() => {})),
  );
}

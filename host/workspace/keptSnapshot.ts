import { type FileHandle, open, readFile, rm } from 'node:fs/promises';
import { setTimeout as pause } from 'node:timers/promises';
import { isRecord, parseJson } from '../../shared/jsonValues';
import type { FileDigest } from '../disk/threads/digests';
import type { ProjectFileSnapshot } from './snapshots';

/** Written at once: enough to be fast, and little enough to hold nobody up. */
const FILES_AT_ONCE = 100;
/** Between them the agent starts, for which its author waits. */
const PAUSE_MS = 15;

const LINE_FEED = 10;

/** A line about the file, then its text. */
function entryOf([path, digest]: readonly [string, FileDigest | null | undefined]): Uint8Array[] {
  const { text, ...facts } = digest ?? {};
  const state = digest ? 'there' : digest === null ? 'unread' : 'gone';
  const line = { path, state, ...facts, length: text?.length };
  return [Buffer.from(`${JSON.stringify(line)}\n`), ...(text?.length ? [text] : [])];
}

export interface KeptSnapshot {
  /** The author or another program has written to a file, or deleted it. */
  note(path: string, left: FileDigest | undefined): void;
  end(): Promise<void>;
}

/** Keeps a snapshot on the disk, for a host that is killed before it has compared anything with it. */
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
  write(async () => {
    file = await open(place, 'w');
    await file.appendFile(`${JSON.stringify({ files: snapshot.size })}\n`);
    const entries = [...snapshot];
    while (entries.length > 0 && !isUseless) {
      await file.appendFile(Buffer.concat(entries.splice(0, FILES_AT_ONCE).flatMap(entryOf)));
      if (entries.length > 0) await pause(PAUSE_MS);
    }
  });
  return {
    note: (path, left) => write(async () => file?.appendFile(Buffer.concat(entryOf([path, left])))),
    async end() {
      isUseless = true;
      await writing;
      await file?.close();
      await rm(place, { force: true });
    },
  };
}

/** What was kept, with what no run has written since. None when it was not kept whole. */
export async function readKeptSnapshot(place: string): Promise<ProjectFileSnapshot | undefined> {
  const bytes = await readFile(place).catch(() => Buffer.alloc(0));
  let at = 0;
  const readLine = () => {
    const end = bytes.indexOf(LINE_FEED, at);
    const line = end < 0 ? undefined : parseJson(bytes.toString('utf8', at, end));
    at = end + 1;
    return isRecord(line) ? line : undefined;
  };
  const snapshot = new Map<string, FileDigest | null>();
  const expected = Number(readLine()?.files);
  let count = 0;
  for (let line = at > 0 && readLine(); line; line = at < bytes.length && readLine()) {
    const { path, state, hash, size, isText, length } = line;
    const text = typeof length === 'number' ? bytes.subarray(at, at + length) : undefined;
    // The host was killed in the middle of it.
    if (text && text.length !== length) break;
    at += text?.length ?? 0;
    count += 1;
    if (state === 'gone') snapshot.delete(String(path));
    else if (state === 'unread') snapshot.set(String(path), null);
    else {
      const digest = { hash: String(hash), size: Number(size), isText: isText === true };
      snapshot.set(String(path), text ? { ...digest, text: new Uint8Array(text) } : digest);
    }
  }
  return count >= expected ? snapshot : undefined;
}

import { randomBytes } from 'node:crypto';
import { mkdir, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { fileExists } from '../disk/existence';
import { replaceFile } from '../disk/replaceFile';
import { resolveDataRoot, workspaceFolder } from './dataRoots';

/** The unsaved words of many chapters. */
const BYTES = 4 * 1024 * 1024;

/** One on each disk that holds records: those of new works may lie on another than the author's home. */
async function findPlaces(): Promise<readonly string[]> {
  const { root, source } = await resolveDataRoot();
  const folders = [workspaceFolder(), ...(source === 'install-drive' ? [root] : [])];
  return folders.map((folder) => join(folder, 'spare-room'));
}

async function setAside(place: string): Promise<void> {
  if (await fileExists(place)) return;
  await mkdir(dirname(place), { recursive: true, mode: 0o700 });
  // Of equal bytes, some disks would store next to nothing.
  await replaceFile(place, randomBytes(BYTES), { temporary: `${place}.tmp` });
}

/** Holds a little of the disk free, for the words that are typed when nothing is left of it. */
export async function setRoomAside(): Promise<void> {
  await Promise.all((await findPlaces()).map(setAside));
}

/** Writes something small; what a full disk refuses gets the room that was set aside. */
export async function writeInSpareRoom(write: () => Promise<void>): Promise<void> {
  try {
    await write();
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOSPC') throw error;
    // Somebody else may have needed it a moment ago, and left enough.
    for (const place of await findPlaces()) await rm(place, { force: true });
    await write();
  }
}

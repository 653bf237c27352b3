import { randomBytes } from 'node:crypto';
import { mkdir, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { fileExists } from '../disk/jsonFiles';
import { replaceFile } from '../disk/replaceFile';
import { resolveDataRoot, workspaceFolder } from './dataRoots';

/** The unsaved words of many chapters. */
const BYTES = 4 * 1024 * 1024;

/** On the disk that holds the records of new works. */
async function findPlace(): Promise<string> {
  const { root, source } = await resolveDataRoot();
  return join(source === 'install-drive' ? root : workspaceFolder(), 'spare-room');
}

/** Holds a little of the disk free, for the words that are typed when nothing is left of it. */
export async function setRoomAside(): Promise<void> {
  const place = await findPlace();
  if (await fileExists(place)) return;
  await mkdir(dirname(place), { recursive: true, mode: 0o700 });
  // Of equal bytes, some disks would store next to nothing.
  await replaceFile(place, randomBytes(BYTES), { temporary: `${place}.tmp` });
}

/** Writes something small; what a full disk refuses gets the room that was set aside. */
export async function writeInSpareRoom(write: () => Promise<void>): Promise<void> {
  try {
    await write();
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOSPC') throw error;
    // Somebody else may have needed it a moment ago, and left enough.
    await rm(await findPlace(), { force: true });
    await write();
  }
}

import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { desktop } from '../desktop/port';
import { readJsonFile, writeJsonFileAtomically } from './jsonFiles';

const pathOf = (name: string) => join(desktop.app.getPath('userData'), name);

/** A text that only this user can read; none when there is no such file, or no way to read it. */
export async function readSecureFile(name: string): Promise<string | undefined> {
  const file = await readJsonFile<{ encrypted?: unknown }>(pathOf(name));
  const encrypted = file?.encrypted;
  if (typeof encrypted !== 'string' || !encrypted) return undefined;
  if (!desktop.safeStorage.isEncryptionAvailable()) return undefined;
  return desktop.safeStorage.decryptString(Buffer.from(encrypted, 'base64'));
}

export const writeSecureFile = (name: string, text: string): Promise<void> =>
  writeJsonFileAtomically(pathOf(name), {
    encrypted: desktop.safeStorage.encryptString(text).toString('base64'),
  });

export const removeSecureFile = (name: string): Promise<void> => rm(pathOf(name), { force: true });

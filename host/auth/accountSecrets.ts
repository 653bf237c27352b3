import type { AccountSecrets } from '../../shared/records/account';
import { desktop } from '../desktop/port';
import { readSecureFile, removeSecureFile, writeSecureFile } from '../secureFile';

const FILE = 'account-secrets.json';

/** Where the system has no secure storage, the secrets last as long as the workbench runs. */
let unstored: AccountSecrets = {};
let lastWrite: Promise<void> = Promise.resolve();

export async function readAccountSecrets(): Promise<AccountSecrets> {
  await lastWrite.catch(() => {});
  if (!desktop.safeStorage.isEncryptionAvailable()) return unstored;
  // A file from another user or machine cannot be read again: the author signs in anew.
  const text = await readSecureFile(FILE).catch(() => undefined);
  return text ? JSON.parse(text) : {};
}

/** Writes one after the other, so that the last call wins. */
export function saveAccountSecrets(secrets: AccountSecrets): Promise<void> {
  const write = () => {
    if (!desktop.safeStorage.isEncryptionAvailable()) {
      unstored = secrets;
      return Promise.resolve();
    }
    return Object.values(secrets).some(Boolean)
      ? writeSecureFile(FILE, JSON.stringify(secrets))
      : removeSecureFile(FILE);
  };
  lastWrite = lastWrite.then(write, write);
  return lastWrite;
}

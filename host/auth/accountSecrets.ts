import { inTurn } from '../../shared/inTurn';
import type { AccountSecrets } from '../../shared/records/account';
import { desktop } from '../desktop/port';
import { readSecureFile, removeSecureFile, writeSecureFile } from '../disk/secureFile';

const FILE = 'account-secrets.json';

/** Where the system has no secure storage, the secrets last as long as the workbench runs. */
let unstored: AccountSecrets = {};

export const readAccountSecrets = (): Promise<AccountSecrets> =>
  inTurn(FILE, async () => {
    if (!desktop.safeStorage.isEncryptionAvailable()) return unstored;
    // A file from another user or machine cannot be read again: the author signs in anew.
    const text = await readSecureFile(FILE).catch(() => undefined);
    return text ? JSON.parse(text) : {};
  });

export const saveAccountSecrets = (secrets: AccountSecrets): Promise<void> =>
  inTurn(FILE, async () => {
    if (!desktop.safeStorage.isEncryptionAvailable()) {
      unstored = secrets;
      return;
    }
    if (Object.values(secrets).some(Boolean)) await writeSecureFile(FILE, JSON.stringify(secrets));
    else await removeSecureFile(FILE);
  });

import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Desktop } from '../port';

const IV_BYTES = 12;
const TAG_BYTES = 16;

/**
 * Keeps secrets out of plain files. The key lies in a file that only its owner can read, which is
 * weaker than a system's own key store.
 */
export function safeStorage(userData: string): Desktop['safeStorage'] {
  const path = join(userData, 'safe-storage.key');
  let key: Buffer | undefined;
  const readKey = () => {
    try {
      return readFileSync(path);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'ENOENT') throw error;
    }
    const made = randomBytes(32);
    mkdirSync(userData, { recursive: true });
    writeFileSync(path, made, { mode: 0o600, flag: 'wx' });
    return made;
  };
  const theKey = () => {
    key ??= readKey();
    return key;
  };
  return {
    isEncryptionAvailable: () => true,
    encryptString: (text) => {
      const iv = randomBytes(IV_BYTES);
      const cipher = createCipheriv('aes-256-gcm', theKey(), iv);
      const body = Buffer.concat([cipher.update(text, 'utf8'), cipher.final()]);
      return Buffer.concat([iv, cipher.getAuthTag(), body]);
    },
    decryptString: (encrypted) => {
      const decipher = createDecipheriv('aes-256-gcm', theKey(), encrypted.subarray(0, IV_BYTES));
      decipher.setAuthTag(encrypted.subarray(IV_BYTES, IV_BYTES + TAG_BYTES));
      const body = encrypted.subarray(IV_BYTES + TAG_BYTES);
      return Buffer.concat([decipher.update(body), decipher.final()]).toString('utf8');
    },
  };
}

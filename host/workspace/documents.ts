import { isUtf8 } from 'node:buffer';
import { randomUUID } from 'node:crypto';
import { mkdir, readFile, stat, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { inTurn } from '../inTurn';
import { isMissing } from '../jsonFiles';
import { replaceFile } from '../replaceFile';

const FORM = /^\.inkloom-[0-9a-f-]{36}\.tmp$/;

/** Whether a name belongs to a document that is just being written, or that a crash left behind. */
export const isUnfinishedDocument = (name: string): boolean => FORM.test(name);

/** A picture or another file that is no text has a zero byte near its beginning. */
export const isProbablyText = (bytes: Uint8Array): boolean => !bytes.subarray(0, 8000).includes(0);

/** The text, byte-order mark included, when nothing is lost on the way there and back. */
export const decodeText = (bytes: Buffer): string | undefined =>
  isUtf8(bytes) ? bytes.toString() : undefined;

export const readIfPresent = (path: string): Promise<Buffer | undefined> =>
  readFile(path).catch((error) => {
    if (isMissing(error)) return undefined;
    throw error;
  });

/**
 * Replaces a document of the author, or makes it. `mayReplace` sees what is there in the same turn
 * and throws when that must stay.
 */
export function writeDocument(
  path: string,
  text: string,
  mayReplace?: () => Promise<void>,
): Promise<void> {
  return inTurn(path, async () => {
    await mayReplace?.();
    const folder = dirname(path);
    await mkdir(folder, { recursive: true });
    const mode = (await stat(path).catch(() => undefined))?.mode;
    await replaceFile(path, text, {
      temporary: join(folder, `.inkloom-${randomUUID()}.tmp`),
      mode,
    });
  });
}

/** Writes a document only where there is none. */
export async function writeMissingDocument(path: string, text: string): Promise<void> {
  await writeFile(path, text, { flag: 'wx' }).catch((error) => {
    if (error.code !== 'EEXIST') throw error;
  });
}

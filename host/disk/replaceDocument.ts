import { randomUUID } from 'node:crypto';
import { access, constants, type FileHandle, mkdir, open, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { ifPresent } from './existence';
import { explainRefusal } from './refusals';
import { replaceFile } from './replaceFile';

async function readWhole(file: FileHandle): Promise<Buffer> {
  const { size } = await file.stat();
  const { buffer, bytesRead } = await file.read(Buffer.alloc(size), 0, size, 0);
  return buffer.subarray(0, bytesRead);
}

/**
 * Writes a document whole or not at all; only while the project's documents are being changed. Other
 * programs take no turns: a text that `isExpected` does not know is theirs. It stays, and the answer
 * is false.
 */
export async function replaceDocument(
  path: string,
  text: string | Uint8Array,
  isExpected: (present: Buffer | undefined) => boolean = () => true,
): Promise<boolean> {
  const folder = dirname(path);
  let old: FileHandle | undefined;
  try {
    const present = await stat(path).catch(() => undefined);
    // A folder that was renamed while its document was open does not come back, empty.
    if (!present && !isExpected(undefined)) return false;
    await mkdir(folder, { recursive: true });
    // Moving a file over another asks nobody, but the author may have locked this one.
    if (present) await access(path, constants.W_OK);
    const mayReplace = async () => {
      await old?.close();
      old = await ifPresent(open(path));
      const isKnown = isExpected(old && (await readWhole(old)));
      // Windows moves nothing over an open file, so nobody can write to it in that moment either.
      if (process.platform === 'win32') {
        await old?.close();
        old = undefined;
      }
      return isKnown;
    };
    const temporary = join(folder, `.inkloom-${randomUUID()}.tmp`);
    const isReplaced = await replaceFile(path, text, {
      temporary,
      mode: present?.mode,
      mayReplace,
    });
    if (!isReplaced) return false;
    // Whoever wrote between the look and the move wrote into the file that has gone.
    const late = old && (await readWhole(old));
    if (!late || isExpected(late)) return true;
    const own = Buffer.from(text);
    await replaceDocument(path, late, (now) => now !== undefined && own.equals(now));
    return false;
  } catch (error) {
    throw explainRefusal(error);
  } finally {
    await old?.close();
  }
}

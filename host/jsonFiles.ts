import { randomUUID } from 'node:crypto';
import { access, mkdir, open, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';

const toDocument = (value: unknown) => {
  const text = JSON.stringify(value, null, 2);
  if (text === undefined) throw new TypeError('The value has no JSON form.');
  return text;
};

export async function fileExists(path: string): Promise<boolean> {
  return access(path).then(
    () => true,
    () => false,
  );
}

/** Writes over the file in place: a crash can leave it half-written. */
export async function writeJsonFile(path: string, value: unknown): Promise<void> {
  await mkdir(dirname(path), { recursive: true });
  await writeFile(path, toDocument(value));
}

/** Readers see the old document or the new one, never a part of either. */
export async function writeJsonFileAtomically(path: string, value: unknown): Promise<void> {
  const folder = dirname(path);
  await mkdir(folder, { recursive: true });
  const temporary = join(folder, `.${basename(path)}.${process.pid}.${randomUUID()}.tmp`);
  try {
    await writeFile(temporary, toDocument(value));
    await rename(temporary, path);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => {});
    throw error;
  }
}

/** Null stands for a missing, unreadable or damaged file alike. */
export async function readJsonFile<T = unknown>(path: string): Promise<T | null> {
  try {
    return JSON.parse((await readFile(path, 'utf8')).replace(/^\uFEFF/, '')) as T;
  } catch {
    return null;
  }
}

/** Adds one line. A line that a crash tore stays by itself: the new one starts below it. */
export async function appendJsonLine(path: string, value: unknown): Promise<void> {
  const text = JSON.stringify(value);
  if (text === undefined) throw new TypeError('The value has no JSON form.');
  await mkdir(dirname(path), { recursive: true });
  const file = await open(path, 'a+');
  try {
    const { size } = await file.stat();
    const { buffer } = await file.read(Buffer.alloc(1), 0, 1, Math.max(0, size - 1));
    const isTorn = size > 0 && buffer[0] !== 0x0a;
    await file.appendFile(`${isTorn ? '\n' : ''}${text}\n`);
  } finally {
    await file.close();
  }
}

/** All lines or none: one damaged line makes the list empty. */
export async function readJsonLines<T = unknown>(path: string): Promise<T[]> {
  try {
    const lines = (await readFile(path, 'utf8')).split('\n').map((line) => line.trim());
    return lines.filter(Boolean).map((line) => JSON.parse(line) as T);
  } catch {
    return [];
  }
}

import { randomUUID } from 'node:crypto';
import { mkdir, open, readFile, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { createBreather } from '../../shared/breathe';
import { inTurn } from '../../shared/inTurn';
import { isFilledText, isRecord, parseJson } from '../../shared/jsonValues';
import { keepAside } from './damagedFiles';
import { readIfPresent } from './existence';
import { readPlainFile } from './plainFile';
import { replaceFile } from './replaceFile';

const toDocument = (value: unknown) => {
  const text = JSON.stringify(value, null, 2);
  if (text === undefined) throw new TypeError('The value has no JSON form.');
  return text;
};

/** What a document says; undefined for one that is damaged. */
export const parseDocument = (bytes: Buffer): unknown =>
  parseJson(String(bytes).replace(/^\uFEFF/, ''));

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
  await replaceFile(path, toDocument(value), { temporary });
}

/** Null stands for a missing, unreadable or damaged file alike. */
export async function readJsonFile<T = unknown>(path: string): Promise<T | null> {
  try {
    return (parseDocument(await readPlainFile(path)) ?? null) as T | null;
  } catch {
    return null;
  }
}

interface Entry {
  readonly id: string;
}

/** Of a list with damaged entries, those that are whole; null for what is no list. */
const entriesOf = <T extends Entry>(value: unknown): readonly T[] | null =>
  Array.isArray(value)
    ? value.filter((entry): entry is T => isRecord(entry) && isFilledText(entry.id))
    : null;

/** Null stands for a missing or damaged list; one that cannot be read fails. */
export async function readJsonList<T extends Entry>(path: string): Promise<readonly T[] | null> {
  const bytes = await readIfPresent(path);
  return bytes ? entriesOf<T>(parseDocument(bytes)) : null;
}

/**
 * A document as its next writer may build on it: absent only when there is no file. What cannot be
 * read fails, and a damaged file is kept under another name, so that nothing is written over it; its
 * author hears of it by the name given here.
 */
export async function readJsonToChange<T>(
  path: string,
  name: string,
  check: (value: unknown) => T | null,
): Promise<T | null> {
  const bytes = await readIfPresent(path);
  if (!bytes) return null;
  try {
    const value = parseDocument(bytes);
    const checked = value === undefined ? null : check(value);
    if (checked !== null) return checked;
  } catch {}
  await keepAside(path, name);
  return null;
}

export const readListToChange = <T extends Entry>(
  path: string,
  name: string,
): Promise<readonly T[] | null> => readJsonToChange(path, name, entriesOf<T>);

/** Adds one line. A line that a crash tore stays by itself: the new one starts below it. */
export async function appendJsonLine(path: string, value: unknown): Promise<void> {
  const text = JSON.stringify(value);
  if (text === undefined) throw new TypeError('The value has no JSON form.');
  // Long lines reach the disk in several pieces, between which no other line may come.
  await inTurn(path, () => appendLine(path, text));
}

async function appendLine(path: string, text: string): Promise<void> {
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

/** The records that are whole, in order; a crash may have torn one. */
export async function readIntactJsonLines<T = unknown>(path: string): Promise<T[]> {
  const bytes = (await readIfPresent(path)) ?? Buffer.alloc(0);
  const values: T[] = [];
  const breathe = createBreather();
  for (let start = 0, end = 0; start < bytes.length; start = end + 1) {
    end = bytes.indexOf('\n', start);
    if (end < 0) end = bytes.length;
    const value = parseJson(bytes.toString('utf8', start, end).trim());
    if (isRecord(value)) values.push(value as T);
    await breathe();
  }
  return values;
}

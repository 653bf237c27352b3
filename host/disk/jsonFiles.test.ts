import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { appendJsonLine, readJsonFile, readJsonLines, writeJsonFileAtomically } from './jsonFiles';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'inkloom-json-'));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

test('an atomic write makes its folder and leaves nothing beside the document', async () => {
  const path = join(folder, 'a', 'b.json');
  await writeJsonFileAtomically(path, { 名: '雾渡' });
  expect(await readFile(path, 'utf8')).toBe('{\n  "名": "雾渡"\n}');
  expect(await readdir(join(folder, 'a'))).toEqual(['b.json']);
});

test('a write that fails leaves the old document and no remains', async () => {
  const path = join(folder, 'b.json');
  await writeJsonFileAtomically(path, 1);
  const loop: Record<string, unknown> = {};
  loop.self = loop;
  await expect(writeJsonFileAtomically(path, loop)).rejects.toThrow();
  await mkdir(join(folder, 'folder', 'full'), { recursive: true });
  await expect(writeJsonFileAtomically(join(folder, 'folder'), 2)).rejects.toThrow();
  expect(await readJsonFile(path)).toBe(1);
  expect((await readdir(folder)).sort()).toEqual(['b.json', 'folder']);
});

test.each([
  ['\uFEFF[1]', [1]],
  ['', null],
  ['{', null],
  ['null', null],
])('the document %j reads as %j', async (text, expected) => {
  const path = join(folder, 'a.json');
  await writeFile(path, text);
  expect(await readJsonFile(path)).toEqual(expected);
});

test('lines read back in order, whatever ends them; one torn line empties the list', async () => {
  const path = join(folder, 'log.jsonl');
  await writeFile(path, '{"a":1}\r\n\r\n2\r\n');
  await appendJsonLine(path, '三');
  expect(await readJsonLines(path)).toEqual([{ a: 1 }, 2, '三']);
  await writeFile(path, '1\n{"to');
  expect(await readJsonLines(path)).toEqual([]);
});

test('a line torn by a crash does not swallow the next one', async () => {
  const path = join(folder, 'log.jsonl');
  await writeFile(path, '1\n{"to');
  await appendJsonLine(path, 2);
  await appendJsonLine(path, 3);
  expect(await readFile(path, 'utf8')).toBe('1\n{"to\n2\n3\n');
});

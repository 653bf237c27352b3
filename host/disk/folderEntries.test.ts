import { mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { readEntriesSync } from './folderEntries';

const names = vi.hoisted(() => ['卷一', '第1章.md', '断链']);
const asLinks = vi.hoisted(() => () => {
  const said = { isSymbolicLink: () => true, isFile: () => false, isDirectory: () => false };
  return names.map((name) => ({ name, ...said }));
});

/** A folder as Windows lists it when it is kept in a cloud. */
vi.mock('node:fs', async (original) => ({ ...(await original<object>()), readdirSync: asLinks }));

test('files and folders in a cloud are no links, and links are neither', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'inkloom-cloud-'));
  await mkdir(join(folder, '卷一'));
  await writeFile(join(folder, '第1章.md'), '雾');
  await symlink('nowhere', join(folder, '断链'));
  const seen = [
    { name: '卷一', isFile: false, isFolder: true },
    { name: '第1章.md', isFile: true, isFolder: false },
    { name: '断链', isFile: false, isFolder: false },
  ];
  expect(readEntriesSync(folder)).toEqual(seen);
  await rm(folder, { recursive: true });
});

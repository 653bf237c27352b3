import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { desktop } from '../desktop/port';
import { makeFolder } from './makeFolder';

test('a folder is made with all above it', async () => {
  const folder = join(desktop.app.getPath('home'), '甲', '乙', '丙');
  await makeFolder(folder);
  await makeFolder(folder);
  expect(existsSync(folder)).toBe(true);
});

// A place in which nobody can make anything, though it says that only something is missing.
test.runIf(process.platform === 'linux')('one that can never be made is given up', async () => {
  await expect(makeFolder('/proc/nowhere/skills')).rejects.toThrow('ENOENT');
});

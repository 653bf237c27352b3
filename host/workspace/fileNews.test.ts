import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { createProject } from '../projects/newProject';
import { awaitFileNews } from './fileNews';

vi.mock('../disk/untilNew', () => ({
  untilNew: (_subject: string, look: () => unknown) => look(),
}));

test.each([
  ['UTF-8', Buffer.from('雾起。')],
  ['UTF-8 with its mark', Buffer.from('\uFEFF雾起。')],
  ['the encoding of old editors', Buffer.from([0xce, 0xed, 0xc6, 0xf0, 0xa1, 0xa3])],
])('a document in %s is news once, and again when it has changed', async (_encoding, bytes) => {
  const { id, folderPath } = await createProject({ name: '雾渡' });
  await writeFile(join(folderPath, '一.md'), bytes);
  const first = await awaitFileNews(id, '一.md');
  expect(first?.file.content).toContain('雾起。');
  expect(await awaitFileNews(id, '一.md', first?.stamp)).toBeNull();
  await writeFile(join(folderPath, '一.md'), '雾散。');
  expect((await awaitFileNews(id, '一.md', first?.stamp))?.file.content).toBe('雾散。');
});

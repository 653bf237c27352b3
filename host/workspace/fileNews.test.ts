import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { createProject } from '../projects/newProject';
import { awaitFileNews } from './fileNews';

vi.mock('../disk/untilNew', () => ({
  untilNew: (_subject: string, look: () => unknown) => look(),
}));

/** What another program does just before a document is read. */
const beforeReading = vi.hoisted(() => vi.fn(async () => {}));
vi.mock('./projectFiles', async (load) => {
  const { readStampedFile } = await load<typeof import('./projectFiles')>();
  return {
    readStampedFile: async (projectId: string, path: string) => {
      await beforeReading();
      return readStampedFile(projectId, path);
    },
  };
});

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

test('a text that stood there only while it was read is not taken for the one before and after it', async () => {
  const { id, folderPath } = await createProject({ name: '雾渡' });
  const write = (text: string) => writeFile(join(folderPath, '一.md'), text);
  await write('雾起。');
  beforeReading.mockImplementationOnce(() => write('雾散。'));
  const first = await awaitFileNews(id, '一.md');
  expect(first?.file.content).toBe('雾散。');
  await write('雾起。');
  expect((await awaitFileNews(id, '一.md', first?.stamp))?.file.content).toBe('雾起。');
});

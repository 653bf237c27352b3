import { readFile, writeFile } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { expect, test, vi } from 'vitest';

const lists = ['projects.json', 'project.json', 'index.json'];
let isFull = false;

// The lists of works and conversations may lie on another disk than the work itself.
vi.mock('../disk/jsonFiles', async (load) => {
  const real = await load<typeof import('../disk/jsonFiles')>();
  return {
    ...real,
    writeJsonFileAtomically: async (path: string, value: unknown) => {
      if (isFull && lists.includes(basename(path))) throw new Error('ENOSPC: no space left');
      return real.writeJsonFileAtomically(path, value);
    },
  };
});
const { createProject } = await import('./newProject');
const { renameProject } = await import('./projectStore');
const { appendConversationMessage, createConversation, readConversation } = await import(
  './conversations'
);
const { copyExternalFiles } = await import('../workspace/externalFiles');
const { deleteProjectFile, writeProjectFile } = await import('../workspace/projectFiles');
const { revertProjectFileChanges } = await import('../workspace/revertChanges');

test('a work for which there was no room leaves its name to the next try', async () => {
  isFull = true;
  await expect(createProject({ name: '长夜' })).rejects.toThrow('ENOSPC');
  isFull = false;
  expect(await createProject({ name: '长夜' })).toMatchObject({ id: '长夜', name: '长夜' });
});

test('what was done counts as done, though the disk with the lists is full', async () => {
  const project = await createProject({ name: '雾渡' });
  const { id, folderPath } = project;
  const conversation = await createConversation(id);
  const chapter = join(folderPath, '第一章.md');
  isFull = true;

  expect(await writeProjectFile(id, '第一章.md', '雾散了。')).toBe(true);
  expect(await readFile(chapter, 'utf8')).toBe('雾散了。');
  expect(await copyExternalFiles(id, [chapter])).toEqual({ copied: ['第一章 copy.md'] });
  await deleteProjectFile(id, '第一章 copy.md');
  await writeFile(chapter, '雾又起了。');
  const change = { id: 'c', action: 'modify', path: '第一章.md', status: 'applied' } as const;
  const texts = { previousContent: '雾散了。', nextContent: '雾又起了。' };
  expect(await revertProjectFileChanges(id, [{ ...change, ...texts }])).toMatchObject({
    reverted: ['第一章.md'],
    skipped: [],
  });
  const message = { type: 'message', id: 'm', role: 'assistant', createdAt: '', content: '好。' };
  await appendConversationMessage(project, conversation.id, message as never);
  expect(await readConversation(id, conversation.id)).toEqual([message]);

  await expect(renameProject(id, '北岭')).rejects.toThrow('ENOSPC');
});

import { existsSync, readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { KeptDraft } from '../../shared/records/draft';
import { workspaceFolder } from './dataRoots';
import { draftHandlers } from './drafts';
import { createProject } from './newProject';
import { deleteProject } from './projectStore';
import { setRoomAside, writeInSpareRoom } from './spareRoom';
import { projectStateRoot } from './stateRoots';

const { keepDraft, forgetDraft, readDrafts } = draftHandlers;

test('drafts lie with the records of their work and go with it', async () => {
  const { id, folderPath } = await createProject({ name: '雾渡' });
  const documents = readdirSync(folderPath);
  const draft = (text: string): KeptDraft => ({
    kind: 'document',
    name: `正文/${'很长的章名'.repeat(30)}.md`,
    startedFrom: '雾。',
    text,
  });
  const message: KeptDraft = { kind: 'composer', name: `${id}:__draft__`, text: '写开头' };
  // Whoever types is faster than the disk.
  await Promise.all([
    ...['雾起', '雾起。'].map((text) => keepDraft(id, draft(text))),
    keepDraft(id, message),
  ]);
  expect(await readDrafts(id, 'document')).toEqual([draft('雾起。')]);
  expect(await readDrafts(id, 'composer')).toEqual([message]);
  await forgetDraft(id, 'document', draft('').name);
  expect(await readDrafts(id, 'document')).toEqual([]);

  const folder = join(projectStateRoot(id), 'drafts', 'composers');
  writeFileSync(join(folder, '.a.json.1.tmp'), '{"te');
  await readDrafts(id, 'composer');
  expect(readdirSync(folder)).toHaveLength(1);
  expect(readdirSync(folderPath)).toEqual(documents);

  await deleteProject(id);
  await expect(keepDraft(id, message)).rejects.toThrow('not found');
  expect(existsSync(folder)).toBe(false);
});

test('what was typed for a work in the cloud is kept without any record of it', async () => {
  const [own, other] = ['cloud:u1:p1', 'cloud:u2:p1'];
  const message: KeptDraft = { kind: 'composer', name: `${own}:__draft__`, text: '写开头' };
  await keepDraft(own, message);
  expect(await readDrafts(own, 'composer')).toEqual([message]);
  expect(await readDrafts(other, 'composer')).toEqual([]);
});

test('the last words find room on a full disk, also those that came at the same time', async () => {
  await setRoomAside();
  const spare = join(workspaceFolder(), 'spare-room');
  const kept: string[] = [];
  const write = (text: string, before?: Promise<void>) =>
    writeInSpareRoom(async () => {
      if (existsSync(spare) || kept.length === 2) {
        await before;
        throw Object.assign(new Error('full'), { code: 'ENOSPC' });
      }
      kept.push(text);
    });
  const first = write('雾起。');
  await Promise.all([first, write('船来。', first)]);
  expect(kept).toEqual(['雾起。', '船来。']);
  await expect(write('雾散。')).rejects.toThrow('full');
});

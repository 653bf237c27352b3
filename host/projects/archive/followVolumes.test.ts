import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { writeDocuments } from '../../../e2e/sampleWorks';
import type { JsonRecord } from '../../../shared/jsonValues';
import type { ProjectRecord } from '../../../shared/records/project';
import { createProject } from '../newProject';
import { deleteProject } from '../projectStore';
import {
  applyProjectSiteUpdateFromRun,
  refreshProjectDomain,
  rescanProjectDomain,
} from './archive';
import { readProjectDomain } from './archiveFile';

let project: ProjectRecord;
beforeEach(async () => {
  project = await createProject({ name: '雾渡长河' });
});
afterEach(() => deleteProject(project.id));

const write = (documents: Record<string, string>) => writeDocuments(project.folderPath, documents);
const remove = (path: string) => rm(join(project.folderPath, path), { recursive: true });
const report = (plot: JsonRecord) => applyProjectSiteUpdateFromRun(project.id, '', [{ plot }]);
const volumes = async () => (await readProjectDomain(project.id)).domain?.archive.plot?.volumes;

test.each([
  ['副本：无声列车', '副本：纸人村'],
  ['1975-1977', '1975-1980'],
  ['灯灭（第1-60章） · 卷纲', '过河 · 卷纲'],
])('%s and %s change places with all that is known of them', async (one, other) => {
  const lay = async (...names: readonly string[]) => {
    await write({ '大纲/a.md': '' });
    await remove('大纲');
    for (const [index, name] of names.entries()) {
      const number = index + 1;
      await write({ [`大纲/卷${number}.md`]: `# 第${number}卷${index ? ' ' : ''}${name}\n略。\n` });
    }
  };
  await lay(one, other);
  await refreshProjectDomain(project.id);
  await report({
    volumes: [
      { id: 'vol1', goal: one },
      { id: 'vol2', goal: other },
    ],
  });
  await lay(other, one);
  await rescanProjectDomain(project.id);
  expect((await volumes())?.map(({ title, goal }) => [title, goal])).toEqual([
    ['卷1', other],
    ['卷2', one],
  ]);
});

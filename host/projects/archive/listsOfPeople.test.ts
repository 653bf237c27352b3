import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { writeDocuments } from '../../../e2e/sampleWorks';
import { createProject } from '../newProject';
import { deleteProject } from '../projectStore';
import {
  applyProjectSiteUpdateFromRun,
  refreshProjectDomain,
  rescanProjectDomain,
} from './archive';
import { readProjectDomain } from './archiveFile';

const LADIES = '- 陈嫔：爱哭\n- 端嫔：养猫\n';
const SERVANTS = '- 福安：总管\n- 白芷：会试毒\n';

test('a list of people that the agent has read is nobody, also when its author splits it', async () => {
  const { id, folderPath } = await createProject({ name: '长信灯' });
  const people = async () => {
    await rescanProjectDomain(id);
    const { characters } = (await readProjectDomain(id)).domain?.archive ?? {};
    return characters?.roles?.map(({ name, source }) => `${name} ${source?.file}`).sort();
  };
  const own = '人物/沈明珠.md';
  await writeDocuments(folderPath, {
    '人物/宫中.md': `# 宫中\n## 后宫\n${LADIES}## 宫人\n${SERVANTS}`,
    [own]: '# 沈明珠\n## 身份\n贵人\n',
  });
  await refreshProjectDomain(id);
  const role = (name: string, heading: string) => ({
    name,
    source: { file: '人物/宫中.md', heading },
  });
  const ladies = ['陈嫔', '端嫔'].map((name) => role(name, '后宫'));
  const servants = ['福安', '白芷'].map((name) => role(name, '宫人'));
  const edits = [
    { path: '/archive/characters/roles[宫中]', op: 'delete' },
    { path: '/archive/characters/roles', op: 'append', value: [...ladies, ...servants] },
  ];
  await applyProjectSiteUpdateFromRun(id, '', [{ edits }]);
  const read = ['陈嫔', '端嫔', '福安', '白芷'].map((name) => `${name} 人物/宫中.md`);
  expect(await people()).toEqual([...read, `沈明珠 ${own}`].sort());

  await rm(join(folderPath, '人物/宫中.md'));
  await writeDocuments(folderPath, {
    '宫规.md': '# 宫规\n## 宫人\n不许识字。\n',
    '人物/后宫.md': `# 后宫\n${LADIES}`,
    '人物/宫人.md': `# 宫人\n${SERVANTS}`,
  });
  const split = [
    '陈嫔 人物/后宫.md',
    '端嫔 人物/后宫.md',
    '福安 人物/宫人.md',
    '白芷 人物/宫人.md',
  ];
  expect(await people()).toEqual([...split, `沈明珠 ${own}`].sort());
  await deleteProject(id);
});

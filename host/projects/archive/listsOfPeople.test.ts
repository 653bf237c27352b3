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

/** Everybody whom a rescan leaves, with the document that tells of them. */
async function rescannedPeople(id: string) {
  await rescanProjectDomain(id);
  const { characters } = (await readProjectDomain(id)).domain?.archive ?? {};
  return characters?.roles?.map(({ name, source }) => `${name} ${source?.file}`).sort();
}

test('a list of people that the agent has read is nobody, also when its author splits it', async () => {
  const { id, folderPath } = await createProject({ name: '长信灯' });
  const people = () => rescannedPeople(id);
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

test('people of a team stay while a table has them, whatever document comes and goes', async () => {
  const { id, folderPath } = await createProject({ name: '县队' });
  const people = () => rescannedPeople(id);
  const team = '| 号码 | 姓名 | 来历 |\n| --- | --- | --- |\n';
  const rows = '| 2 | 冯家兴 | 体育老师，爱迟到 |\n| 31 | 韦小燕 | 剪了短发混进来的姑娘 |\n';
  const own = '人物/许小满.md';
  const hero = '# 许小满\n- 动机：踢出县城。\n';
  await writeDocuments(folderPath, { '球队/名单.md': `# 县队名单\n${team}${rows}`, [own]: hero });
  const role = (name: string, title: string) => ({
    name,
    title,
    source: { file: '球队/名单.md', heading: '县队名单' },
  });
  const value = [role('冯家兴', '2号，体育老师'), role('韦小燕', '31号，剪了短发混进来的姑娘')];
  const edits = [{ path: '/archive/characters/roles', op: 'append', value }];
  await applyProjectSiteUpdateFromRun(id, '', [{ edits }]);

  await rm(join(folderPath, '球队/名单.md'));
  const father = '- 动机：不让儿子踢球。\n- 性格：闷，手巧。\n';
  await writeDocuments(folderPath, {
    '球队/一线队.md': `# 一线队\n${team}${rows}`,
    '人物/韦小燕.md': '# 韦小燕\n- 动机：踢一场有观众的球。\n',
    '人物/许守田.md': `# 许守田\n许小满的父亲。\n${father}`,
  });
  const first = '冯家兴 球队/一线队.md';
  const documented = [`许小满 ${own}`, '许守田 人物/许守田.md', '韦小燕 人物/韦小燕.md'];
  expect(await people()).toEqual([first, ...documented].sort());

  await rm(join(folderPath, '人物/韦小燕.md'));
  await rm(join(folderPath, '人物/许守田.md'));
  await writeDocuments(folderPath, { [own]: `${hero}\n## 父亲 许守田\n${father}` });
  const listed = [first, '韦小燕 球队/一线队.md', `许小满 ${own}`, `许守田 ${own}`];
  expect(await people()).toEqual(listed.sort());
  await deleteProject(id);
});

test('who is left alone in a list stays, and each list has a 村长 of its own while both are told', async () => {
  const { id, folderPath } = await createProject({ name: '两个村' });
  const [first, second] = ['人物/一年级.md', '人物/二年级.md'];
  const table = (position: string) => `| 姓名 | 身份 |\n|-|-|\n| 村长 | ${position} |\n`;
  await writeDocuments(folderPath, {
    [first]: '# 一年级\n- 苗苗：五岁半\n- 狗剩：没有大名\n',
    '人物/纸人村.md': `# 纸人村\n${table('活的纸人')}`,
    '人物/祠堂.md': '# 祠堂\n- 老郑：守夜人\n- 后院：一口井\n- 家产：米铺两间\n',
  });
  const before = [`村长 人物/纸人村.md`, `狗剩 ${first}`, `苗苗 ${first}`, '老郑 人物/祠堂.md'];
  expect(await rescannedPeople(id)).toEqual(before.sort());
  expect(await rescannedPeople(id)).toEqual(before);
  await rm(join(folderPath, '人物/祠堂.md'));
  const arc = '被点上眼睛';
  const edits = [{ path: '/archive/characters/roles[村长]', op: 'merge', value: { arc } }];
  await applyProjectSiteUpdateFromRun(id, '', [{ edits }]);

  await writeDocuments(folderPath, {
    [first]: '# 一年级\n- 狗剩：没有大名\n',
    [second]: '# 二年级\n- 苗苗：五岁半\n- 豆豆：爱哭\n',
    '人物/雾村.md': `# 雾村\n${table('老猎户')}`,
  });
  const pupils = [`狗剩 ${first}`, `苗苗 ${second}`, `豆豆 ${second}`];
  const both = ['村长（纸人村） 人物/纸人村.md', '村长（雾村） 人物/雾村.md'];
  expect(await rescannedPeople(id)).toEqual([...pupils, ...both].sort());

  await rm(join(folderPath, '人物/纸人村.md'));
  expect(await rescannedPeople(id)).toEqual([...pupils, '村长 人物/雾村.md'].sort());
  const { characters } = (await readProjectDomain(id)).domain?.archive ?? {};
  expect(characters?.roles?.some((role) => role.arc === arc)).toBe(false);
  await deleteProject(id);
});

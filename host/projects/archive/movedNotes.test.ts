import { rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { writeDocuments } from '../../../e2e/sampleWorks';
import { createProject } from '../newProject';
import { applyProjectSiteUpdateFromRun, rescanProjectDomain } from './archive';
import { readProjectDomain } from './archiveFile';
import { listIn } from './listed';

const lead = '## 林小满（女主）\n- 动机：还债\n\n';
const minor = '## 林小川（小满的哥哥）\n嘴硬心软。\n';
const [first, second] = ['## 第一卷 重逢\n1-10章 重逢\n\n', '## 第二卷 半糖\n11-30章 半糖\n'];

test.each([
  [
    'a document that feeds no page',
    {
      '人物.md': `# 人物\n${lead}`,
      '配角.md': `# 配角\n${minor}`,
      '大纲.md': `# 大纲\n${first}`,
      '第二卷大纲.md': `# 大纲\n${second}`,
    },
  ],
  [
    'the settings',
    {
      '设定.md': `# 设定\n## 人物\n#${lead}#${minor}${first}${second}`,
      '人物/陈蔓.md': '# 陈蔓\n- 身份：律师\n',
      '大纲.md': '# 大纲\n## 第三卷 新城\n31章 新城\n',
    },
  ],
  [
    'a table and a list',
    {
      '人物.md': `# 人物\n${lead}`,
      '大纲.md': `# 大纲\n${first}`,
      '案卷.md': '| 编号 | 证人 |\n|--|--|\n| 1 | 林小川（哥哥） |\n\n- **第二卷 半糖**：11-30章\n',
    },
  ],
  [
    'a table, behind a new volume',
    {
      '人物.md': `# 人物\n${lead}${minor}`,
      '大纲.md': '# 大纲\n| 卷 | 章 |\n|--|--|\n| 第二卷 旧账 | 9 |\n| 第三卷 半糖 | 11 |\n',
    },
  ],
])('keeps whomever the author has moved into %s', async (_, documents) => {
  const project = await createProject({ name: '半糖' });
  const write = (texts: Record<string, string>) => writeDocuments(project.folderPath, texts);
  const archive = async () => (await readProjectDomain(project.id)).domain?.archive;
  await write({ '人物.md': `# 人物\n${lead}${minor}`, '大纲.md': `# 大纲\n${first}${second}` });
  await rescanProjectDomain(project.id);
  await applyProjectSiteUpdateFromRun(project.id, '', [
    {
      edits: [
        { path: '/archive/characters/roles[林小川]', value: { arc: '学会道歉' } },
        { path: '/archive/plot/volumes[vol2]', value: { goal: '说清' } },
      ],
    },
  ]);
  await rm(join(project.folderPath, '人物.md'));
  await write(documents);
  await rescanProjectDomain(project.id);
  const { characters, plot } = (await archive()) ?? {};
  expect.soft(characters?.roles?.find(({ name }) => name === '林小川')?.arc).toBe('学会道歉');
  expect.soft(plot?.volumes?.map(({ goal }) => goal)).toContain('说清');
});

test.each([
  ['says who she is', '- 方雨桐，法医，话多', '- 方雨桐，法医，话多', ['许砚', '方雨桐']],
  [
    'has told of her all along',
    '| 方雨桐 | 实习法医 |',
    '| 方雨桐 | 实习法医 |',
    ['许砚', '方雨桐'],
  ],
  ['has taken her in', '', '| 方雨桐 | 27 |', ['许砚', '方雨桐']],
  ['says what part she plays', '', '## 配角：方雨桐', ['许砚', '方雨桐']],
  ['has named her all along', '| 方雨桐 | 许砚 |', '| 方雨桐 | 许砚 |', ['许砚']],
  ['says what happened', '', '- 方雨桐：第三章交报告', ['许砚']],
])('whose document is gone while a note %s', async (_, before, after, names) => {
  const { id, folderPath } = await createProject({ name: '沉渡' });
  const document = (name: string, title: string) => `# ${name}\n- 身份：${title}\n`;
  await writeDocuments(folderPath, {
    '人物/许砚.md': document('许砚', '刑警'),
    '人物/方雨桐.md': document('方雨桐', '实习法医'),
    '案卷.md': before,
  });
  await rescanProjectDomain(id);
  await rm(join(folderPath, '人物/方雨桐.md'));
  await writeDocuments(folderPath, { '案卷.md': after });
  await rescanProjectDomain(id);
  const { characters } = (await readProjectDomain(id)).domain?.archive ?? {};
  expect(characters?.roles?.map(({ name }) => name)).toEqual(names);
});

test('leaves out whom a drama now has only in its delivery and in its novel', async () => {
  const { id, folderPath } = await createProject({ name: '旧账', scene: 'short-drama' });
  const [heroine, boatman] = ['## 林照雪\n- 身份：账房\n\n', '## 江九\n- 身份：船工\n'];
  await writeDocuments(folderPath, { '人物卡.md': `# 人物卡\n${heroine}${boatman}` });
  await rescanProjectDomain(id);
  await writeDocuments(folderPath, {
    '人物卡.md': `# 人物卡\n${heroine}`,
    '08-交付/人物小传合集.md': boatman,
    '资料/人物.md': boatman,
  });
  await rescanProjectDomain(id);
  const { domain } = await readProjectDomain(id);
  expect(domain?.archive.characters?.roles?.map(({ name }) => name)).toEqual(['林照雪']);
});

test('what the agent has read in a note is known again once that feeds a page', async () => {
  const { id, folderPath } = await createProject({ name: '半糖' });
  await writeDocuments(folderPath, { '旧事.md': `# 大纲\n${first}${second}` });
  const volumes = [
    { id: 'v1', title: '第一卷', subtitle: '重逢', goal: '说清' },
    { id: 'v2', title: '第二卷', subtitle: '半糖', goal: '开店' },
  ];
  await applyProjectSiteUpdateFromRun(id, '', [{ plot: { volumes } }]);
  await rename(join(folderPath, '旧事.md'), join(folderPath, '剧情大纲.md'));
  await rescanProjectDomain(id);
  const { plot } = (await readProjectDomain(id)).domain?.archive ?? {};
  expect(plot?.volumes?.map(({ id, goal }) => [id, goal])).toEqual([
    ['v1', '说清'],
    ['v2', '开店'],
  ]);
});

test('cases change places with all that the agent has read in their lists', async () => {
  const { id, folderPath } = await createProject({ name: '雾港' });
  const outline = (title: string, note: string, ...people: readonly string[]) =>
    `# ${title}\n${note}\n## 涉案人物\n${people.map((name) => `| ${name} | 嫌疑人 |\n`).join('')}`;
  await writeDocuments(folderPath, {
    '大纲/案一 灯塔.md': outline('案一 灯塔', '守塔人死了。', '孟海山', '铁头陈'),
    '大纲/案二 冰窖.md': outline('案二 冰窖', '冰里有人。', '江雪娘'),
    '设定/雾港.md': '# 雾港\n## 风俗\n- 开灯节：立冬点灯\n- 送空船：守孝\n',
  });
  const found = (file: string, heading: string) => ({ source: { file, heading } });
  const person = (name: string, file: string) => ({ name, ...found(file, '涉案人物') });
  const custom = (title: string) => ({ title, ...found('设定/雾港.md', '风俗') });
  const volumes = [
    { id: 'vol1', title: '案一', subtitle: '灯塔', goal: '找凶手' },
    { id: 'vol2', title: '案二', subtitle: '冰窖', goal: '认尸' },
  ];
  const roles = [person('铁头陈', '大纲/案一 灯塔.md'), person('江雪娘', '大纲/案二 冰窖.md')];
  const rules = [{ title: '雾港', subrules: [custom('开灯节'), custom('送空船')] }];
  await applyProjectSiteUpdateFromRun(id, '', [
    { plot: { volumes }, characters: { roles }, settings: { rules } },
  ]);
  await rescanProjectDomain(id);

  await rm(join(folderPath, '大纲'), { recursive: true });
  await writeDocuments(folderPath, {
    '大纲/案一 冰窖.md': outline('案一 冰窖', '冰里有人。', '江雪娘', '铁头陈'),
    '大纲/案二 灯塔.md': outline('案二 灯塔', '守塔人死了。', '孟海山'),
    '设定/雾港.md': '# 雾港\n## 风俗\n- 送空船：守孝\n',
    '设定/开灯节.md': '# 开灯节\n立冬点灯\n',
  });
  await rescanProjectDomain(id);
  const { characters, plot, settings } = (await readProjectDomain(id)).domain?.archive ?? {};
  expect(plot?.volumes?.map(({ title, goal }) => [title, goal])).toEqual([
    ['案一', '认尸'],
    ['案二', '找凶手'],
  ]);
  const places = characters?.roles?.map(({ name, source }) => [name, source?.file]);
  expect(places).toEqual([
    ['铁头陈', '大纲/案一 冰窖.md'],
    ['江雪娘', '大纲/案一 冰窖.md'],
  ]);
  const parts = settings?.rules?.flatMap(({ title, subrules = [] }) => [
    title,
    ...subrules.map((part) => part.title),
  ]);
  expect(parts?.sort()).toEqual(['开灯节', '送空船', '雾港']);
});

test('a line that names something again and again fills no memory', async () => {
  const before = process.memoryUsage().heapUsed;
  const listed = await listIn(new Map([['笔记.md', '灰潮|'.repeat(9000)]]), [
    { key: '灰潮', name: '灰潮' },
  ]);
  expect(listed.get('灰潮')).toHaveLength(9000);
  expect(process.memoryUsage().heapUsed - before).toBeLessThan(100_000_000);
});

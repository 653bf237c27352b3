import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { writeDocuments } from '../../../e2e/sampleWorks';
import { workOfEachTest } from '../../testing/workOfEachTest';
import { refreshProjectDomain, rescanProjectDomain } from './archive';

const { project, edit, archive } = workOfEachTest('灵潮');

type Documents = Readonly<Record<string, string>>;

/** The notes of a day, and none of the day before. */
async function lay(documents: Documents) {
  await rm(join(project.folderPath, '设定'), { recursive: true, force: true });
  await rm(join(project.folderPath, '人物'), { recursive: true, force: true });
  await writeDocuments(project.folderPath, documents);
  await rescanProjectDomain(project.id);
}

/** Each rule and each part of one, with what only the agent has said of it, and its document. */
async function rules() {
  const { settings } = (await archive()) ?? {};
  return settings?.rules?.flatMap((rule) =>
    [rule, ...(rule.subrules ?? [])].map(({ title, detail, source }, at) =>
      `${at ? `${rule.title} / ` : ''}${title} ${detail === '记' ? detail : ''} ${source?.file}`.replace(
        / +/g,
        ' ',
      ),
    ),
  );
}

const magic = (...parts: readonly string[]) => ['# 法术\n要付代价。', ...parts].join('\n## ');
const [roots, moon, fire] = ['灵根\n五行。', '月相\n满月最强。', '丹火\n四品以上才用。'];

test.each<readonly [what: string, after: Documents, known: readonly string[]]>([
  [
    'a document of its own',
    { '设定/法术.md': magic(roots, fire), '设定/月相.md': `# ${moon}` },
    [
      '月相 记 设定/月相.md',
      '法术 设定/法术.md',
      '法术 / 灵根 设定/法术.md',
      '法术 / 丹火 设定/法术.md',
    ],
  ],
  [
    'a place below another rule',
    { '设定/法术.md': magic(roots, fire), '设定/天象.md': `# 天象\n看天。\n## ${moon}` },
    [
      '天象 设定/天象.md',
      '天象 / 月相 记 设定/天象.md',
      '法术 设定/法术.md',
      '法术 / 灵根 设定/法术.md',
      '法术 / 丹火 设定/法术.md',
    ],
  ],
  [
    'another name, as its rule does',
    { '设定/术法.md': magic(roots, moon.replace('月相', '望月'), fire).replace('法术', '术法') },
    [
      '术法 设定/术法.md',
      '术法 / 灵根 设定/术法.md',
      '术法 / 望月 记 设定/术法.md',
      '术法 / 丹火 设定/术法.md',
    ],
  ],
])('a part of a rule that gets %s is what it was, and goes back', async (_, after, known) => {
  const before = { '设定/法术.md': magic(roots, moon, fire) };
  await lay(before);
  await edit({ path: '/archive/settings/rules[法术]/subrules[月相]/detail', value: '记' });
  const first = await rules();
  await lay(after);
  expect(await rules()).toEqual(known);
  await lay(before);
  expect(await rules()).toEqual(first);
});

test('rules that the agent has made of sections stay when their document is split', async () => {
  const tax = '税制\n十税一。';
  await lay({ '设定.md': `# 设定\n## 领地\n### ${tax}\n### 工业\n#### 高炉\n炼铁。` });
  const read = (title: string) => ({ title, source: { file: '设定.md', heading: title } });
  const value = [read('税制'), { ...read('工业'), subrules: [read('高炉')] }];
  await edit(
    { path: '/archive/settings/rules[设定]', op: 'delete' },
    { path: '/archive/settings/rules', op: 'append', value },
  );
  await rm(join(project.folderPath, '设定.md'));
  await lay({ '设定/领地.md': `# 领地\n## ${tax}\n## 工业\n### 高炉\n炼铁。` });
  const titles = ['税制', '工业', '工业 / 高炉'];
  expect(await rules()).toEqual(titles.map((title) => `${title} 设定/领地.md`));
});

test('a rule stays while any note says what it said, whatever the note and the heading are called', async () => {
  const frozen = '遇热苏醒，寄生在人的神经里。';
  await lay({ '设定/东站.md': `# 站规\n两人同行。\n# 冰下生物\n${frozen}` });
  await lay({ '设定/东站.md': '# 站规\n两人同行。', '雪衣.md': `# 雪衣\n${frozen}` });
  expect(await rules()).toEqual(['站规 设定/东站.md', '冰下生物 雪衣.md']);
});

test('a new section stands beside those of which the agent has made rules', async () => {
  const text = '# 设定\n## 客栈\n不问来历。';
  await lay({ '设定/设定.md': text });
  const source = { file: '设定/设定.md', heading: '客栈' };
  await edit(
    { path: '/archive/settings/rules[设定]', op: 'delete' },
    { path: '/archive/settings/rules', op: 'append', value: { title: '客栈', source } },
  );
  await lay({ '设定/设定.md': `${text}\n## 房间\n从里面闩不上。` });
  expect(await rules()).toEqual(['客栈 设定/设定.md', '房间 设定/设定.md']);
});

test('two sections of one name stay two, each with its own text', async () => {
  for (const look of [1, 2, 3]) {
    await lay({ '设定/盐.md': '# 盐\n## 备注\n先煮。\n## 备注\n再晒。\n' });
    const [rule] = (await archive())?.settings?.rules ?? [];
    expect([look, rule?.subrules?.map(({ note }) => note)]).toEqual([look, ['先煮。', '再晒。']]);
  }
});

test('a rule that loses its last part has none', async () => {
  await lay({ '设定/法术.md': magic(moon) });
  await lay({ '设定/法术.md': magic() });
  expect(await rules()).toEqual(['法术 设定/法术.md']);
});

test('a rule with parts that only the agent tells of stands once, wherever its document has gone', async () => {
  await lay({ '设定/暗号.md': '# 暗号\n- 接头：问画\n', '设定/据点.md': '# 据点\n- 松鹤斋\n' });
  const source = { file: '设定/暗号.md', heading: '暗号' };
  const subrules = [{ title: '接头', source }];
  await edit({ path: '/archive/settings/rules[暗号]', op: 'merge', value: { subrules } });
  await lay({ '设定/地下.md': '# 地下\n## 暗号\n- 接头：问画\n## 据点\n- 松鹤斋\n' });
  const known = ['暗号', '暗号 / 接头', '据点'].map((one) => `${one} 设定/地下.md`);
  expect(await rules()).toEqual(known);
});

test('rules whose documents are put into one remain rules, with their parts', async () => {
  await lay({
    '设定/工业.md': '# 工业\n## 高炉\n炼铁。',
    '设定/势力.md': '# 势力\n## 教会\n猎巫。',
  });
  await rm(join(project.folderPath, '设定'), { recursive: true });
  const industry = '## 工业\n### 高炉\n炼铁。\n';
  await lay({ '设定集.md': `# 设定集\n${industry}## 势力\n### 教会\n猎巫。\n## 地理\n北有雪山。` });
  const titles = ['工业', '工业 / 高炉', '势力', '势力 / 教会', '地理'];
  expect(await rules()).toEqual(titles.map((title) => `${title} 设定集.md`));
});

test('a section that the agent has told of as a rule brings its new parts along', async () => {
  const [world, pact] = ['世界观\n灵气三百年一潮。', '契约\n人死兽亡。'];
  await lay({ '设定.md': `# 设定\n## ${world}\n### ${roots}\n### ${pact}` });
  const read = (title: string) => ({ title, source: { file: '设定.md', heading: title } });
  const subrules = [{ ...read('灵根'), note: '五行。' }, read('契约')];
  await edit(
    { path: '/archive/settings/rules[设定]', op: 'delete' },
    { path: '/archive/settings/rules', op: 'append', value: { ...read('世界观'), subrules } },
  );
  await rm(join(project.folderPath, '设定.md'));
  const parts = ['根骨\n五行。', pact, '灵兽\n会说话。'];
  await lay({ '设定/世界观.md': `# ${[world, ...parts].join('\n## ')}` });
  const titles = ['世界观', '世界观 / 根骨', '世界观 / 契约', '世界观 / 灵兽'];
  expect(await rules()).toEqual(titles.map((title) => `${title} 设定/世界观.md`));
});

test.each([
  [
    'into other letters',
    { '人物/船員.md': '# 船員\n## 韓鈺\n- 身份：導航員\n## 趙鐵\n- 身份：輪機長\n' },
    ['韓鈺 记 趙鐵', '趙鐵 记 韓鈺'],
  ],
  ['out of the work', { '人物/船长.md': '# 沈砚\n- 身份：船长\n' }, ['沈砚']],
])('who is put %s for a day comes back with all that was known', async (_, after, known) => {
  const before = { '人物/船员.md': '# 船员\n## 韩钰\n- 身份：导航员\n## 赵铁\n- 身份：轮机长\n' };
  const people = async () =>
    (await archive())?.characters?.roles?.map(({ name, arc, relations = [] }) =>
      [name, arc, ...relations.map(({ target }) => target)].filter(Boolean).join(' '),
    );
  await lay(before);
  const role = (name: string, target: string) => ({
    path: `/archive/characters/roles[${name}]`,
    op: 'merge',
    value: { arc: '记', relations: [{ target }] },
  });
  await edit(role('韩钰', '赵铁'), role('赵铁', '韩钰'));
  await lay(after);
  expect(await people()).toEqual(known);
  await refreshProjectDomain(project.id);
  await lay(before);
  expect(await people()).toEqual(['韩钰 记 赵铁', '赵铁 记 韩钰']);
});

test.each([
  [
    'a document and a full name',
    { '人物/何守义.md': '# 何守义\n- 身份：守烽燧的老兵\n- 动机：等儿子回来\n' },
    ['何守义 记 人物/何守义.md'],
  ],
  [
    'the card of his wife',
    { '人物/王秀莲.md': '# 王秀莲\n- 身份：会做豆腐\n- 丈夫：老何，守烽燧的老兵，等儿子回来\n' },
    ['王秀莲 人物/王秀莲.md', '老何 记 人物/王秀莲.md'],
  ],
  [
    'a list beside the index of all',
    { '索引.md': '- [[老何]]\n', '资料/烽燧.md': '# 烽燧\n- 老何：守烽燧的老兵\n' },
    ['老何 记 资料/烽燧.md'],
  ],
])('who leaves his document for %s is who he was', async (_, after, known) => {
  const own = '# 老何\n- 身份：守烽燧的老兵\n- 动机：等儿子回来\n';
  await lay({ '人物/老何.md': own, '人物/康怀素.md': '# 康怀素\n- 身份：少主\n' });
  await edit({ path: '/archive/characters/roles[老何]/arc', value: '记' });
  await lay({ ...after, '人物/康怀素.md': '# 康怀素\n- 身份：少主\n' });
  const roles = (await archive())?.characters?.roles?.filter(({ name }) => name !== '康怀素');
  const found = roles?.map(({ name, arc, source }) => [name, arc, source?.file]);
  expect(found?.map((one) => one.filter(Boolean).join(' '))).toEqual(known);
});

test('a rule that its documents tell of again says what they say now, and has its parts there', async () => {
  await lay({ '设定/帮派.md': `# 帮派\n只有帮派。\n## ${moon}\n`, '设定/桥.md': '# 桥\n' });
  const subrules = [{ title: '禁令', source: { file: '设定/帮派.md', heading: '帮派' } }];
  await edit({ path: '/archive/settings/rules[帮派]', op: 'merge', value: { subrules } });
  await lay({ '设定/桥.md': '# 桥\n' });
  await lay({ '设定/势力.md': `# 帮派\n## ${moon}\n`, '设定/桥.md': '# 桥\n' });
  const titles = ['帮派', '帮派 / 月相', '帮派 / 禁令'];
  expect((await rules())?.slice(0, 3)).toEqual(titles.map((title) => `${title} 设定/势力.md`));
  expect((await archive())?.settings?.rules?.[0]).not.toHaveProperty('note');
});

test('a list keeps the parts that the agent has made of its lines when it goes below another heading', async () => {
  const list = '村规\n- 女娃十六岁前不许说亲\n- 上山放羊不过鹰嘴崖\n';
  await lay({ '设定/村规.md': `# ${list}` });
  const source = { file: '设定/村规.md', heading: '村规' };
  const subrules = [{ title: '说亲', note: '女娃十六岁前不许说亲', source }];
  await edit({ path: '/archive/settings/rules[村规]', op: 'merge', value: { subrules } });
  await lay({ '设定/石门村.md': `# 石门村\n三十六户。\n## ${list}` });
  const titles = ['石门村', '村规', '村规 / 说亲'];
  expect(await rules()).toEqual(titles.map((title) => `${title} 设定/石门村.md`));
});

test('a faction and a foreshadow follow the rule for which they are named', async () => {
  await lay({ '设定/铁雨帮.md': '# 铁雨帮\n控制旧码头。\n' });
  await edit(
    { path: '/archive/characters/factions', value: [{ key: 'a', label: '铁雨帮' }] },
    { path: '/archive/plot/foreshadows', value: [{ title: '断臂', relatedSetting: '铁雨帮' }] },
  );
  const named = async () => {
    const { characters, plot } = (await archive()) ?? {};
    return [characters?.factions?.[0]?.label, plot?.foreshadows?.[0]?.relatedSetting];
  };
  await lay({ '设定/锈雨帮.md': '# 锈雨帮\n控制旧码头。\n' });
  expect(await named()).toEqual(['锈雨帮', '锈雨帮']);
  await edit({ path: '/archive/settings/rules[锈雨帮]/title', value: '灰雨帮' });
  expect(await named()).toEqual(['灰雨帮', '灰雨帮']);
});

const votes = (...rows: readonly string[]) => ({
  '人物.md': ['# 选手', '| 名次 | 姓名 | 公司 | 票数 |', '|--|--|--|--|', ...rows].join('\n'),
});

test.each([
  [
    'a table with new ranks and another name',
    votes(
      '| 1 | 贺南枝 | 星曜 | 1203 |',
      '| 2 | 林阿椰 | 蓝鲸 | 870 |',
      '| 3 | 苏荷 | 星曜 | 512 |',
    ),
    votes(
      '| 1 | 贺南枝 | 星曜 | 2203 |',
      '| 2 | 苏荷 | 星曜 | 1870 |',
      '| 3 | 夏椰 | 蓝鲸 | 1512 |',
    ),
    '夏椰 记',
  ],
  [
    'the section of somebody who goes',
    { '人物.md': '# 人物\n## 王铁\n- 身份：医生\n\n常去林阿椰的面摊。\n## 沈砚\n- 身份：船长\n' },
    { '人物.md': '# 人物\n## 沈砚\n- 身份：船长\n## 林阿椰\n- 身份：面摊老板\n' },
    '林阿椰 记',
  ],
])('whom the agent has met in %s is who she was', async (_, before, after, known) => {
  await lay(before);
  const source = { file: '人物.md', heading: before['人物.md'].includes('票') ? '林阿椰' : '王铁' };
  const value = { name: '林阿椰', arc: '记', source };
  await edit({ path: '/archive/characters/roles[林阿椰]', op: 'merge', value });
  await lay(after);
  const roles = (await archive())?.characters?.roles?.map(({ name, arc }) => `${name} ${arc}`);
  expect(roles).toContain(known);
  expect(roles).not.toContain('王铁 undefined');
});

test.each([
  ['船长', '# 沈砚\n- 性格：话少\n\n沈砚是渡鸦号的船长。\n'],
  ['真少爷', '# 沈砚（真少爷）\n- 性格：话少\n'],
  ['渡鸦号的船长，识海图。', '# 沈砚\n渡鸦号的船长，识海图。话少。\n'],
])('the position %s that is still told otherwise is not struck', async (title, text) => {
  await lay({ '人物/沈砚.md': `# 沈砚\n- 身份：${title}\n- 性格：话少\n` });
  await lay({ '人物/沈砚.md': text });
  expect((await archive())?.characters?.roles?.[0]?.title).toBe(title);
  await lay({ '人物/沈砚.md': '# 沈砚\n- 性格：话少\n' });
  expect((await archive())?.characters?.roles?.[0]).not.toHaveProperty('title');
});

import { expect, test } from 'vitest';
import { writeDocuments } from '../../../e2e/sampleWorks';
import type { JsonRecord } from '../../../shared/jsonValues';
import { workOfEachTest } from '../../testing/workOfEachTest';
import { refreshProjectDomain, rescanProjectDomain } from './archive';

const { project, write, remove, report: tell, edit, archive } = workOfEachTest('雾渡长河');

const report = (plot: JsonRecord) => tell({ plot });
const volumes = async () => (await archive())?.plot?.volumes;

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

test('acts of which only the agent tells go along in the outline of the whole work', async () => {
  const acts = { 勘验: '数目不对', 闯关: '夜里翻墙', 联姻: '如意逃婚' };
  const outline = (...parts: readonly (readonly [string, ...(keyof typeof acts)[]])[]) =>
    write({
      '大纲.md': `# 大纲\n${parts
        .map(([name, ...own], index) => {
          const told = own.map((act, at) => `### 第${at + 1}幕 ${act}\n${acts[act]}。\n`);
          return `## 第${index + 1}卷 ${name}\n略。\n${told.join('')}`;
        })
        .join('')}`,
    });
  const shown = async () =>
    (await volumes())?.map(({ acts = [] }) =>
      acts.map(({ title, note, source }) => [title, note, source?.heading].join(' ')),
    );
  await outline(['玉门关', '勘验', '闯关'], ['龟兹', '联姻']);
  await refreshProjectDomain(project.id);
  const act = (id: string, title: string, note: string) => {
    const heading = title.replace(/^幕.-(.)/, '第$1幕');
    return { id, title, note, source: { file: '大纲.md', heading } };
  };
  await report({
    volumes: [
      { id: 'vol1', acts: [act('a', '幕1-1 勘验', '数目不对'), act('b', '幕1-2 闯关', '翻墙')] },
      // The agent may take a title over from its heading.
      { id: 'vol2', acts: [act('c', '第1幕 联姻', '如意逃婚')] },
    ],
  });
  // One volume goes into the other, which is split then, and another one comes first.
  await outline(['玉门关', '勘验', '闯关', '联姻']);
  await rescanProjectDomain(project.id);
  const first = ['幕1-1 勘验 数目不对 第1幕 勘验', '幕1-2 闯关 翻墙 第2幕 闯关'];
  expect(await shown()).toEqual([[...first, '第3幕 联姻 如意逃婚 第3幕 联姻']]);
  await outline(['沙州'], ['玉门关', '勘验'], ['大漠', '闯关', '联姻']);
  await refreshProjectDomain(project.id);
  expect(await shown()).toEqual([
    [],
    ['幕2-1 勘验 数目不对 第1幕 勘验'],
    ['幕3-1 闯关 翻墙 第1幕 闯关', '第2幕 联姻 如意逃婚 第2幕 联姻'],
  ]);
});

test.each([
  ['each has an id', (volume: string, title: string) => ({ id: `${volume}-${title}` })],
  ['only those of one volume have different ids', (_: string, title: string) => ({ id: title })],
  ['none has an id', () => ({})],
])('each volume keeps its own acts though all call them alike, where %s', async (_, idOf) => {
  const acts = '## 起\n略。\n## 合\n略。\n';
  const tellOf = (id: string) => {
    const value = ['起', '合'].map((title) => ({ ...idOf(id, title), title, note: id }));
    return edit({ path: `/archive/plot/volumes[${id}]/acts`, value });
  };
  await write({
    '大纲/总纲.md': '# 总纲\n回家。\n',
    '大纲/卷1.md': `# 第一卷 弃子\n${acts}`,
    '大纲/卷2.md': '# 第二卷 国手\n进京。\n',
  });
  await tellOf('vol2');
  await write({ '大纲/卷2.md': `# 第二卷 国手\n${acts}` });
  await tellOf('vol1');
  await rescanProjectDomain(project.id);
  const shown = async () =>
    (await volumes())?.map(({ acts = [] }) =>
      acts.map(({ title, note, source }) => `${title} ${note} ${source?.file}`),
    );
  const [first, second] = ['vol1 大纲/卷1.md', 'vol2 大纲/卷2.md'];
  const known = [[], [`起 ${first}`, `合 ${first}`]];
  expect(await shown()).toEqual([...known, [`起 ${second}`, `合 ${second}`]]);
  // Nor has a new one what was said of one that is gone.
  await remove('大纲/卷2.md');
  await rescanProjectDomain(project.id);
  await write({ '大纲/卷3.md': '# 第三卷 归乡\n## 起\n下船。\n## 合\n进门。\n' });
  await refreshProjectDomain(project.id);
  expect(await shown()).toEqual([...known, ['起 下船。 大纲/卷3.md', '合 进门。 大纲/卷3.md']]);
});

test.each([
  ['headings', (title: string, said: string) => `### ${title}\n${said}\n`],
  ['lines', (title: string, said: string) => `- ${title}（约十章）：${said}\n`],
  ['rows', (title: string, said: string) => `| ${title.replace(' ', ' | ')} | ${said} |\n`],
])('acts that an outline has as %s are called and ordered as they are there', async (_, write) => {
  const acts = {
    下狱: '沈砚被诬通匪。',
    押解: '沈砚被诬通匪。',
    夺船: '认出渡鸦号。',
    靠岸: '进港。',
  };
  const lay = (...names: readonly (keyof typeof acts)[]) => {
    const told = names.map((name, at) => write(`第${at + 1}幕 ${name}`, acts[name]));
    return writeDocuments(project.folderPath, { '大纲.md': `# 第一卷 渡鸦\n\n${told.join('')}` });
  };
  const shown = async () => (await volumes())?.[0]?.acts?.map(({ id, title }) => `${id} ${title}`);
  await lay('下狱', '夺船');
  await refreshProjectDomain(project.id);
  const act = (id: string, title: string, note: string) => ({ id, title, note });
  await report({
    volumes: [{ id: 'vol1', acts: [act('a', '第1幕 下狱', '被诬'), act('b', '第2幕 夺船', '')] }],
  });
  await lay('夺船', '下狱');
  await refreshProjectDomain(project.id);
  expect(await shown()).toEqual(['b 第1幕 夺船', 'a 第2幕 下狱']);
  await lay('靠岸', '夺船', '押解');
  await rescanProjectDomain(project.id);
  const known = ['vol1-act1 第1幕 靠岸', 'b 第2幕 夺船', 'a 第3幕 押解'];
  expect(await shown()).toEqual(known);
  // The volume is cut and brought back, with what the agent has said of its acts.
  await writeDocuments(project.folderPath, { '大纲.md': '# 第一卷 别处\n\n略。' });
  await rescanProjectDomain(project.id);
  expect(await shown()).toBeUndefined();
  await lay('靠岸', '夺船', '押解');
  await rescanProjectDomain(project.id);
  expect(await shown()).toEqual(known);
  expect((await volumes())?.[0]?.acts?.[2]?.note).toBe('被诬');
});

test.each(['第二部/卷一.md', '第二部-卷一.md'])(
  'the outline %s takes nothing from the first volume of the work',
  async (path) => {
    await write({ '大纲/卷一.md': '# 卷一 · 灯灭\n守桥。\n' });
    await refreshProjectDomain(project.id);
    await report({ volumes: [{ id: 'vol1', subtitle: '灯灭', goal: '守桥' }] });
    await write({ [`大纲/${path}`]: '# 卷一 · 归灯\n二十年后。\n' });
    await refreshProjectDomain(project.id);
    expect((await volumes())?.map(({ title, subtitle, goal }) => [title, subtitle, goal])).toEqual([
      ['卷一', '灯灭', '守桥'],
      ['第二部 卷一', undefined, undefined],
    ]);
  },
);

test('the plan of a second part leaves room for the first volume', async () => {
  await write({
    '大纲/总纲.md': '# 总纲\n还债。\n',
    '大纲/卷二.md': '# 卷二 · 运河\n开船。\n',
    '大纲/第二部.md': '# 第二部 海路\n出海。\n',
  });
  await refreshProjectDomain(project.id);
  await report({ volumes: [{ id: 'vol1', title: '第一卷', goal: '欠课' }] });
  await rescanProjectDomain(project.id);
  const known = (await volumes())?.map(({ title, goal = '' }) => `${title} ${goal}`.trim());
  expect(known?.sort()).toEqual(['卷二', '总纲', '第一卷 欠课', '第二部 海路']);
});

test('a volume that the agent has read in a table is the same once it has a heading', async () => {
  await write({
    '大纲.md': '# 大纲\n\n| 卷 | 卷名 | 幕 |\n|---|---|---|\n| 第一卷 | 邪月 | 救人 |\n',
  });
  await refreshProjectDomain(project.id);
  const source = { file: '大纲.md', heading: '大纲' };
  const acts = [{ id: 'a', title: '救人', note: '绞架下', source }];
  await report({ volumes: [{ id: 'vol0' }, { id: 'vol1', subtitle: '邪月', goal: '守城', acts }] });
  await write({
    '大纲.md': '# 大纲\n## 第一卷 海上\n出海。\n## 第二卷 邪月\n### 救人\n绞架下。\n',
  });
  await rescanProjectDomain(project.id);
  const known = (await volumes())?.map(({ title, goal, acts: own }) => [title, goal, own?.[0]?.id]);
  expect(known).toEqual([
    ['卷一', undefined, undefined],
    ['卷二', '守城', 'a'],
  ]);
});

test('a volume whose text stands below headings is known in another place by another name', async () => {
  const lay = (...names: readonly string[]) =>
    write(
      Object.fromEntries(
        names.map((name, at) => [
          `大纲/卷${at + 1}.md`,
          `# 第${at + 1}卷 ${name}\n## 主要剧情\n${name === '开锣' ? '新班进城。' : '督军点了一出折子戏。'}\n`,
        ]),
      ),
    );
  await lay('开锣', '堂会');
  await refreshProjectDomain(project.id);
  await report({ volumes: [{ id: 'vol1' }, { id: 'vol2', goal: '拒唱' }] });
  await lay('别姬', '开锣');
  await rescanProjectDomain(project.id);
  expect((await volumes())?.map(({ title, goal }) => [title, goal])).toEqual([
    ['卷1', '拒唱'],
    ['卷2', undefined],
  ]);
});

test('volumes keep their acts when the outline of headings becomes a list', async () => {
  const [first, second] = ['第一卷 登岛', '第二卷 沉船'];
  await write({ '大纲.md': `# 大纲\n## ${first}\n- 上岛：遇雾\n## ${second}\n- 桅杆：露出来\n` });
  await refreshProjectDomain(project.id);
  const act = (id: string, title: string, note: string) => ({
    id,
    acts: [{ id: `${id}-act1`, title, note }],
  });
  await report({ volumes: [act('vol1', '上岛', '遇雾'), act('vol2', '桅杆', '露出来')] });
  for (const name of [first, '第一卷 雾岛']) {
    const list = `- ${name}\n  - 上岛：遇雾\n- ${second}\n  - 桅杆：露出来\n`;
    await write({ '大纲.md': `# 大纲\n${list}` });
    await refreshProjectDomain(project.id);
    await rescanProjectDomain(project.id);
    const known = (await volumes())?.map(({ title, acts }) => [
      title,
      acts?.map((one) => one.title),
    ]);
    expect(known).toEqual([
      ['卷一', ['上岛']],
      ['卷二', ['桅杆']],
    ]);
  }
});

test('acts stay in the volumes that the agent has made of an outline', async () => {
  await write({ '大纲.md': '# 大纲\n## 灯灭\n- 下船：遇雾\n## 归灯\n- 回乡：见人\n' });
  await refreshProjectDomain(project.id);
  const part = (id: string, title: string, act: string, note: string) => ({
    id,
    title,
    acts: [{ id: `${id}-act1`, title: act, note }],
  });
  await report({
    volumes: [part('vol1', '第一部', '下船', '遇雾'), part('vol2', '第二部', '回乡', '见人')],
  });
  await rescanProjectDomain(project.id);
  const known = (await volumes())?.map(({ acts = [] }) => acts.map(({ title }) => title));
  expect(known).toEqual([[], ['下船'], ['回乡']]);
});

test('an outline that lists the volumes has none of their acts, also beside the outline of one', async () => {
  await write({
    '大纲/总纲.md': '# 总纲\n- 第一卷 青口\n  - 起：欠课\n- 第二卷 运河\n  - 起：开船\n',
    '大纲/卷2.md': '# 第二卷 运河\n## 起\n开船。\n',
  });
  await refreshProjectDomain(project.id);
  const part = (id: string, title: string) => ({
    id,
    title,
    acts: [{ id: `${id}-a`, title: '起' }],
  });
  await report({ volumes: [part('vol1', '第一卷'), part('vol2', '第二卷')] });
  await rescanProjectDomain(project.id);
  const known = (await volumes())?.map(({ id, acts = [] }) => [id, ...acts.map((act) => act.id)]);
  expect(known).toEqual([['vol0'], ['vol1', 'vol1-a'], ['vol2', 'vol2-a']]);
});

test('acts that the agent has made of lines go along with these, and with the heading above them', async () => {
  const lay = (...parts: readonly string[]) =>
    write({ '大纲.md': `# 大纲\n${parts.map((part) => `## ${part}\n`).join('')}` });
  const shown = async () =>
    (await volumes())?.map(({ acts = [] }) =>
      acts.map(({ title, source }) => `${title} ${source?.heading}`),
    );
  await lay('第一卷 登岛\n- 上岛', '第二卷 沉船\n- 桅杆露出来', '第三卷 雾起\n- 雾把码头吞了');
  await refreshProjectDomain(project.id);
  const act = (id: string, title: string, note: string, heading: string) => ({
    id,
    acts: [{ id: `${id}-act1`, title, note, source: { file: '大纲.md', heading } }],
  });
  const told = [
    act('vol2', '桅杆', '桅杆露出来', '第二卷 沉船'),
    act('vol3', '吞港', '雾把码头吞了', '第三卷 雾起'),
  ];
  await report({ volumes: [{ id: 'vol1' }, ...told] });
  await lay('第一卷 登岛\n- 上岛', '第二卷 沉船（21-40章）\n- 桅杆露出来\n- 雾把码头吞了');
  await rescanProjectDomain(project.id);
  const heading = '第二卷 沉船（21-40章）';
  expect(await shown()).toEqual([[], [`桅杆 ${heading}`, `吞港 ${heading}`]]);
});

test.each([
  ['another label', '进水：淹到膝盖', {}, ['a 进水', 'b 一百件']],
  [
    'another text, as the agent says too',
    '漫堤：水进店门',
    { title: '漫堤', note: '水进店门' },
    ['a 漫堤', 'b 一百件'],
  ],
  ['nothing new', '涨水：淹到膝盖', { title: '大水', note: '全街停电' }, ['a 大水', 'b 一百件']],
])(
  'an act that is a line of the outline stays in its place when that gets %s',
  async (_, line, said, known) => {
    const lay = (first: string) =>
      write({ '大纲.md': `# 大纲\n## 第一卷 雨季\n- ${first}\n- 一百件：三天修完\n` });
    await lay('涨水：淹到膝盖');
    await refreshProjectDomain(project.id);
    const source = { file: '大纲.md', heading: '第一卷 雨季' };
    const acts = [
      { id: 'a', title: '涨水', note: '淹到膝盖', source },
      { id: 'b', title: '一百件', note: '三天修完', source },
    ];
    await report({ volumes: [{ id: 'vol1', acts }] });
    await lay(line);
    await edit({ path: '/archive/plot/volumes[vol1]/acts[a]', op: 'merge', value: said });
    await rescanProjectDomain(project.id);
    expect((await volumes())?.[0]?.acts?.map(({ id, title }) => `${id} ${title}`)).toEqual(known);
  },
);

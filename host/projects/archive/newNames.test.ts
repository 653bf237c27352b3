import { rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { JsonRecord } from '../../../shared/jsonValues';
import type { PlotAct, ProjectDomain } from '../../../shared/records/archive';
import { workOfEachTest } from '../../testing/workOfEachTest';
import {
  applyProjectSiteUpdateFromRun,
  readFollowedDomain,
  refreshProjectDomain,
  rescanProjectDomain,
} from './archive';
import { changeProjectDomain } from './archiveFile';

const { project, write, remove, edit, archive } = workOfEachTest('雾渡长河');

const move = (from: string, to: string) =>
  rename(join(project.folderPath, from), join(project.folderPath, to));

/** What follows a new name: a run that reports nothing, or the author's own look at the documents. */
const looks = [
  ['a run', refreshProjectDomain],
  ['a rescan', rescanProjectDomain],
] as const;

test.each(looks)('%s knows people by their new names', async (_, look) => {
  const index = (...people: readonly string[]) => `# 角色库\n## ${people.join('\n## ')}\n`;
  await write({
    '人物库/索引.md': index('陆川\n身份：船工', '薇拉\n身份：斥候', '卡恩'),
    '人物库/沈砚.md': '# 沈砚\n## 童年\n苦。\n',
  });
  await refreshProjectDomain(project.id);
  const role = (name: string) => `/archive/characters/roles[${name}]`;
  await edit(
    { path: role('沈砚'), value: { arc: '守桥', relations: [{ target: '薇拉' }] } },
    { path: role('薇拉'), value: { arc: '还债', relations: [{ target: '沈砚' }] } },
    { path: '/archive/characters/factions[桥]/members', value: ['沈砚', '陆川'] },
    { path: '/archive/plot/volumes', op: 'append', value: { title: '卷一', enemy: '薇拉' } },
  );
  const people = async () => {
    const { characters = {}, plot } = (await archive()) ?? {};
    const { roles = [], factions, graph } = characters;
    const names = roles.map(({ name }) => name).sort();
    expect(graph?.radial.nodes.map(({ id }) => id).sort()).toEqual(names);
    const arcs = roles.map(({ name, arc, relations }) => [name, [arc, relations?.[0]?.target]]);
    const enemy = plot?.volumes?.[0]?.enemy;
    return { ...Object.fromEntries(arcs), members: factions?.[0]?.members, enemy };
  };
  const nobody = [undefined, undefined];

  await move('人物库/沈砚.md', '人物库/沈檀.md');
  await write({
    '人物库/索引.md': index('陆舟\n身份：船工', '薇薇\n身份：斥候', '卡恩'),
    '人物库/沈檀.md': '# 沈檀\n## 童年\n苦。\n',
  });
  await look(project.id);
  expect(await people()).toEqual({
    沈檀: ['守桥', '薇薇'],
    薇薇: ['还债', '沈檀'],
    陆舟: nobody,
    卡恩: nobody,
    members: ['沈檀', '陆舟'],
    enemy: '薇薇',
  });

  // The agent gives a name too, in the document and in the archive; then the author does it again.
  await move('人物库/沈檀.md', '人物库/沈月.md');
  await write({ '人物库/沈月.md': '# 沈月\n## 童年\n苦。\n' });
  await edit({ path: role('沈檀'), value: { name: '沈月' } });
  await look(project.id);
  await move('人物库/沈月.md', '人物库/沈雪.md');
  // Somebody of another position is somebody else.
  await write({
    '人物库/索引.md': index('顾三\n身份：郎中', '薇薇\n身份：斥候', '卡恩'),
    '人物库/沈雪.md': '# 沈雪\n## 童年\n苦。\n',
  });
  // The agent may read the new name before anybody has looked at the documents.
  await edit({ path: `${role('沈雪')}/motivation`, value: '过河' });
  await look(project.id);
  await rescanProjectDomain(project.id);
  expect(await people()).toEqual({
    沈雪: ['守桥', '薇薇'],
    薇薇: ['还债', '沈雪'],
    顾三: nobody,
    卡恩: nobody,
    members: ['沈雪', '陆舟'],
    enemy: '薇薇',
  });
});

test.each(looks)('%s knows who has taken the name of another', async (_, look) => {
  const cast = (doctor: string, stranger: string) =>
    write({
      '人物.md': `# 人物\n## 林渡\n- 身份：掌柜\n## ${doctor}\n江湖郎中，自称死过三回。\n## ${stranger}\n记忆里的人，身份未明。\n`,
    });
  const role = (name: string) => `/archive/characters/roles[${name}]`;
  const people = async () => {
    const { roles = [], factions } = (await archive())?.characters ?? {};
    const arcs = roles.map(({ name, arc }) => `${name} ${arc}`);
    const [host] = roles.filter(({ name }) => name === '林渡');
    return [
      ...arcs,
      ...(host?.relations ?? []).map(({ target }) => target),
      factions?.[0]?.members,
    ];
  };
  await cast('白无恙', '裴昭');
  await refreshProjectDomain(project.id);
  await edit(
    { path: role('白无恙'), value: { arc: '收账' } },
    { path: role('裴昭'), value: { arc: '归来' } },
    { path: role('林渡'), value: { arc: '守店', relations: [{ target: '裴昭' }] } },
    { path: '/archive/characters/factions[乌家]/members', value: ['白无恙'] },
  );
  const swapped = ['林渡 守店', '白九 收账', '白无恙 归来', '白无恙', ['白九']];
  await cast('白九', '白无恙');
  await look(project.id);
  expect(await people()).toEqual(swapped);
  await cast('白无恙', '裴昭');
  await look(project.id);
  expect(await people()).toEqual(['林渡 守店', '白无恙 收账', '裴昭 归来', '裴昭', ['白无恙']]);
  // The agent gives the names, in the document and in the archive.
  await cast('白九', '白无恙');
  await edit(
    { path: role('白无恙'), value: { name: '白九' } },
    { path: role('裴昭'), value: { name: '白无恙' } },
  );
  await look(project.id);
  expect(await people()).toEqual(swapped);

  // Who takes over a position is not who had it.
  await write({ '人物.md': '# 人物\n## 林渡\n- 身份：前掌柜\n## 闻喜\n- 身份：掌柜\n' });
  await look(project.id);
  expect((await people()).slice(0, 2)).toContain('林渡 守店');
});

test('a run takes over what the documents say otherwise now, and leaves what the agent has said', async () => {
  const people = (hero: string, sister: string) =>
    write({
      '人物库/索引.md': `# 角色库\n## ${hero}\n- 身份：修表匠\n- 动机：还账\n## 周小满\n- 身份：${hero}的妹妹\n${sister}`,
    });
  await people('周砚', '- 动机：带哥哥离开\n- 弧光：长大\n');
  await write({ '设计库/规则.md': '# 借时\n## 代价\n另一个人付。\n' });
  await refreshProjectDomain(project.id);
  await edit({ path: '/archive/characters/roles[周砚]/motivation', value: '查清父亲的死' });
  await people('周雁', '- 动机：带姐姐离开\n');
  await write({ '设计库/规则.md': '# 借时\n## 代价\n自己付。\n## 期限\n一夜。\n' });
  await refreshProjectDomain(project.id);
  const { characters, settings } = (await archive()) ?? {};
  expect(characters?.roles).toMatchObject([
    { name: '周雁', title: '修表匠', motivation: '查清父亲的死' },
    { name: '周小满', title: '周雁的妹妹', motivation: '带姐姐离开' },
  ]);
  expect(characters?.roles?.[1]).not.toHaveProperty('arc');
  expect(settings?.rules?.[0]?.subrules?.map(({ note }) => note)).toEqual(['自己付。', '一夜。']);

  // Who is new comes by himself, and who was dropped stays away.
  await edit({ path: '/archive/characters/roles[周小满]', op: 'delete' });
  await write({ '人物库/沈伯.md': '# 沈伯\n', '设计库/钟楼.md': '# 钟楼\n' });
  await refreshProjectDomain(project.id);
  const grown = await archive();
  expect(grown?.characters?.roles?.map(({ name }) => name).sort()).toEqual(['周雁', '沈伯']);
  expect(grown?.settings?.rules?.map(({ title }) => title).sort()).toEqual(['借时', '钟楼']);
});

test('a son who takes his father’s name in a wide table remains himself', async () => {
  const table = (father: string, son: string) =>
    `# 人物\n| 姓名 | 称呼 | 职事 | 家人 |\n|--|--|--|--|\n| ${father} | 河叔 | 屯长 | 子${son} |\n| 钱老四 | 四爷 | 木匠 | 无 |\n| ${son} | 石头 | 民兵 | 父赵大河 |`;
  await write({ '人物.md': table('赵大河', '赵石头') });
  await refreshProjectDomain(project.id);
  await edit(
    { path: '/archive/characters/roles[赵大河]', value: { arc: '守屯' } },
    { path: '/archive/characters/roles[赵石头]', value: { arc: '从军' } },
  );
  await write({ '人物.md': table('赵老屯', '赵大河') });
  await rescanProjectDomain(project.id);
  const roles = (await archive())?.characters?.roles?.map(({ name, arc }) => [name, arc]);
  expect(roles).toEqual([
    ['赵老屯', '守屯'],
    ['钱老四', undefined],
    ['赵大河', '从军'],
  ]);
});

test('an agent that renames one person and adds another has each of them once', async () => {
  const people = (...names: readonly string[]) =>
    write({ '人物库/索引.md': `# 角色库\n## ${names.join('\n## ')}\n` });
  await people('周砚', '林渡');
  await refreshProjectDomain(project.id);
  await edit({ path: '/archive/characters/roles[周砚]/arc', value: '还账' });
  await people('沈伯', '周雁', '林渡');
  await edit(
    { path: '/archive/characters/roles[周砚]/name', value: '周雁' },
    { path: '/archive/characters/roles', op: 'append', value: { name: '沈伯', arc: '守钟' } },
  );
  await rescanProjectDomain(project.id);
  expect((await archive())?.characters?.roles?.map(({ name, arc }) => [name, arc])).toEqual([
    ['沈伯', '守钟'],
    ['周雁', '还账'],
    ['林渡', undefined],
  ]);
});

test('an agent that writes simplified characters means the people of a work in traditional ones', async () => {
  await write({ '人物库/配角.md': '# 配角\n## 沈硯\n身份：船工\n## 蘇綰\n身份：醫生\n' });
  await refreshProjectDomain(project.id);
  const path = '/archive/characters/roles';
  await edit(
    { path: `${path}[沈砚]`, value: { name: '沈砚', relations: [{ target: '苏绾' }] } },
    { path, op: 'append', value: { name: '苏绾', arc: '還債' } },
  );
  expect((await archive())?.characters?.roles).toMatchObject([
    { name: '沈硯', relations: [{ target: '蘇綰' }] },
    { name: '蘇綰', arc: '還債' },
  ]);
});

test('several people whose documents get new names are who they were, with what is said of them now', async () => {
  const cast = async (people: Record<string, string>) => {
    await rm(join(project.folderPath, '人物库'), { recursive: true, force: true });
    const told = Object.entries(people).map(([name, title]) => [
      `人物库/${name}.md`,
      `# ${name}\n- 身份：${title}\n- 动机：还债\n`,
    ]);
    await write(Object.fromEntries(told));
  };
  const role = (name: string) => `/archive/characters/roles[${name}]`;
  const known = async () => {
    const { roles = [] } = (await archive())?.characters ?? {};
    return roles.map(({ name, title, motivation }) => `${name} ${title} ${motivation}`).sort();
  };
  const before = { 沈砚: '桥头的守桥人', 薇拉: '城里的斥候', 卡恩: '城里的马夫', 陆川: '船工' };
  await cast(before);
  await refreshProjectDomain(project.id);
  await edit({ path: `${role('沈砚')}/motivation`, value: '过河' });

  const renamed = {
    沈月: '桥头的守桥人，女',
    顾三: '城里的斥候，男',
    卡珊: '替人看马夫的店',
    林渡: '郎中',
  };
  await cast(renamed);
  // Whoever is somebody else altogether is known by the agent's word alone.
  const names = [
    ['沈砚', '沈月'],
    ['薇拉', '顾三'],
    ['卡恩', '卡珊'],
    ['陆川', '林渡'],
  ] as const;
  await edit(...names.map(([from, to]) => ({ path: role(from), value: { name: to } })));
  expect(await known()).toEqual([
    '卡珊 替人看马夫的店 还债',
    '林渡 郎中 还债',
    '沈月 桥头的守桥人，女 过河',
    '顾三 城里的斥候，男 还债',
  ]);

  // The author takes it back.
  await cast(before);
  await refreshProjectDomain(project.id);
  expect(await known()).toEqual([
    '卡恩 城里的马夫 还债',
    '沈砚 桥头的守桥人 过河',
    '薇拉 城里的斥候 还债',
    '陆川 船工 还债',
  ]);

  // Nobody says who is who, but what they are tells it.
  await cast({ 沈檀: '桥头的守桥人，女', 顾四: '城里的斥候，男', 卡恩: '马夫', 陆川: '船工' });
  await refreshProjectDomain(project.id);
  expect(await known()).toEqual([
    '卡恩 马夫 还债',
    '沈檀 桥头的守桥人，女 过河',
    '陆川 船工 还债',
    '顾四 城里的斥候，男 还债',
  ]);
});

test.each(looks)('%s leaves people their part when each gets a document', async (_, look) => {
  await write({ '人物库/索引.md': '# 角色库\n## 主角\n### 沈砚\n## 反派\n### 卡恩\n' });
  await refreshProjectDomain(project.id);
  await remove('人物库/索引.md');
  const own = ['沈砚', '卡恩'].map((name) => [`人物库/${name}.md`, `# ${name}\n## 童年\n苦。\n`]);
  await write(Object.fromEntries(own));
  await look(project.id);
  const roles = (await archive())?.characters?.roles ?? [];
  expect(Object.fromEntries(roles.map(({ name, kind }) => [name, kind]))).toEqual({
    沈砚: 'lead',
    卡恩: 'villain',
  });
});

test.each(looks)('%s knows who gets the name of another of the same position', async (_, look) => {
  const fisher = '从小在河边打鱼，左手有疤。\n怕水鬼，爱唱船歌。';
  const card = (name: string, told: string) => `## ${name}\n身份：弟子\n${told}\n`;
  const others = card('王五', '北方来的剑客，不爱说话。\n替师父守灵三年。');
  const heir = card('李四', '县令的独子，被逐出家门。\n写一手好字，嗜酒。');
  await write({ '人物.md': `# 人物\n${card('张三', fisher)}${heir}${others}` });
  await refreshProjectDomain(project.id);
  const arcs = [['张三', '还乡'] as const, ['李四', '复仇'] as const];
  const edits = arcs.map(([name, arc]) => ({
    path: `/archive/characters/roles[${name}]`,
    value: { arc },
  }));
  await edit(...edits);
  await write({ '人物.md': `# 人物\n${card('李四', fisher)}${others}` });
  await look(project.id);
  const { roles = [] } = (await archive())?.characters ?? {};
  expect(roles.map(({ name, arc }) => [name, arc])).toEqual([
    ['李四', '还乡'],
    ['王五', undefined],
  ]);
});

test.each(looks)('%s takes a part away that is no longer written there', async (_, look) => {
  const card = (part: string) => ({ '人物库/卡恩.md': `# 卡恩\n身份：灯匠\n定位：${part}\n` });
  const kind = async () => (await archive())?.characters?.roles?.[0]?.kind;
  await write(card('反派'));
  await refreshProjectDomain(project.id);
  expect(await kind()).toBe('villain');
  await write(card('盟友'));
  await look(project.id);
  expect(await kind()).toBeUndefined();
});

test.each(looks)('%s leaves the marks of chapters and acts where they belong', async (_, look) => {
  const outline = (name: string) => ({ [`剧情库/卷1-${name}.md`]: `# 卷1 · ${name}\n` });
  const chapters = ['第一卷/第1章.md', '第一卷/第2章.md', '第二卷/第1章.md', '第二卷/第2章.md'];
  await write(Object.fromEntries(chapters.map((path) => [`正文/${path}`, '雾。'])));
  await write({ ...outline('卷纲'), ...outline('幕1 开局'), ...outline('幕2 反击') });
  await refreshProjectDomain(project.id);
  const act = (id: string) => `/archive/plot/volumes[vol1]/acts[vol1-act${id}]`;
  await edit(
    { path: '/archive/manuscript/chapterIndex[第一卷/1]/status', value: 'done' },
    { path: '/archive/manuscript/chapterIndex[第二卷/1]/status', value: 'writing' },
    { path: '/archive/manuscript/chapter/pending', value: [{ label: '对白' }] },
    { path: `${act('1')}/note`, value: '出事' },
    { path: `${act('2')}/note`, value: '还手' },
    { path: '/archive/plot/volumes[vol1]/acts', op: 'append', value: { id: 'x', note: '收网' } },
  );

  // All volumes get a name, and the acts a new one in their middle.
  await move('正文/第一卷', '正文/第一卷 边关月');
  await move('正文/第二卷', '正文/第二卷 雪夜渡');
  await move('剧情库/卷1-幕2 反击.md', '剧情库/卷1-幕3 反击.md');
  await write({ ...outline('幕2 伏击'), ...outline('幕3 反击') });
  await look(project.id);
  await rescanProjectDomain(project.id);
  const { manuscript, plot } = (await archive()) ?? {};
  expect(manuscript?.chapterIndex?.map(({ id, status }) => [id, status])).toEqual([
    ['第一卷 边关月/1', 'done'],
    ['第一卷 边关月/2', undefined],
    ['第二卷 雪夜渡/1', 'writing'],
    ['第二卷 雪夜渡/2', undefined],
  ]);
  expect(manuscript?.chapter).toMatchObject({ pending: [{ label: '对白' }] });
  expect(plot?.volumes?.[0]?.acts?.map(({ title, note }) => [title, note])).toEqual([
    ['幕1-1', '出事'],
    ['幕1-2', undefined],
    ['幕1-3', '还手'],
    [undefined, '收网'],
  ]);

  await remove('剧情库/卷1-幕1 开局.md');
  await rescanProjectDomain(project.id);
  await remove('剧情库/卷1-幕3 反击.md');
  await write(outline('幕2 回击'));
  await look(project.id);
  await rescanProjectDomain(project.id);
  const acts = (await archive())?.plot?.volumes?.[0]?.acts;
  expect(acts?.map(({ note }) => note)).toEqual([undefined, '还手', '收网']);
});

test.each(looks)('%s knows volumes without a name by what happens in them', async (_, look) => {
  const lay = async (...volumes: readonly (readonly string[])[]) => {
    await rm(join(project.folderPath, '剧情库'), { recursive: true, force: true });
    const documents = volumes.flatMap(([note = '', ...acts], at) => [
      [`剧情库/卷${at + 1}-卷纲.md`, `# 卷${at + 1} · 卷纲\n${note}\n`],
      ...acts.map((act, place) => {
        const heading = `卷${at + 1} · 幕${place + 1} ${act}`;
        return [`剧情库/${heading.replaceAll(' · ', '-')}.md`, `# ${heading}\n`];
      }),
    ]);
    await write(Object.fromEntries(documents));
  };
  const [bridge, river, town] = [
    ['守桥。', '灯灭', '债主'],
    ['过河。', '过河'],
    ['进城。'],
  ] as const;
  const goals = async () =>
    (await archive())?.plot?.volumes?.map(({ title, goal }) => `${title} ${goal ?? ''}`);
  await lay(bridge, river, town);
  await refreshProjectDomain(project.id);
  const goal = (id: string, value: string) => ({
    path: `/archive/plot/volumes[${id}]/goal`,
    value,
  });
  await edit(goal('vol1', '守桥'), goal('vol2', '过河'), goal('vol3', '进城'), {
    path: '/archive/plot/volumes[vol3]/acts',
    value: [{ id: 'vol3-act1', title: '幕3-1 城门' }],
  });
  // Whether volumes or acts change places, they stand in the order of their new numbers.
  for (const second of [bridge, ['守桥。', '债主', '灯灭']]) {
    await lay(river, second, town);
    await look(project.id);
    const volumes = (await archive())?.plot?.volumes;
    const called = volumes?.map(({ title, acts = [] }) => [title, ...acts.map((act) => act.title)]);
    expect(called).toEqual([
      ['卷1', '幕1-1'],
      ['卷2', '幕2-1', '幕2-2'],
      ['卷3', '幕3-1 城门'],
    ]);
  }
  await rescanProjectDomain(project.id);
  expect(await goals()).toEqual(['卷1 过河', '卷2 守桥', '卷3 进城']);
  await lay(['十年前。'], river, bridge, town);
  await look(project.id);
  await rescanProjectDomain(project.id);
  expect(await goals()).toEqual(['卷1 ', '卷2 过河', '卷3 守桥', '卷4 进城']);
  const [gate] = (await archive())?.plot?.volumes?.at(-1)?.acts ?? [];
  expect(gate?.title).toBe('幕4-1 城门');
});

test.each(looks)(
  '%s says of volumes what their outlines say now, but for what the agent says itself',
  async (_, look) => {
    const outline = (first: string, goal: string, second: string) =>
      write({
        '剧情库/卷1-卷纲.md': `# 卷一${first}\n守桥。\n- **卷目标**：${goal}\n- 敌人：债主\n`,
        '剧情库/卷2-卷纲.md': `# 卷二${second}\n过河。\n- 卷目标：${goal}\n`,
        '剧情库/卷2-需求brief.md': '# 卷二 · 需求brief\n- 卷目标：找到妹妹\n',
      });
    const volume = (id: string, value: JsonRecord) => ({
      path: `/archive/plot/volumes[${id}]`,
      op: 'merge',
      value,
    });
    const volumes = async () =>
      (await archive())?.plot?.volumes?.map(({ subtitle, goal, enemy }) => [subtitle, goal, enemy]);
    await outline(' · 当票', '找账本', ' · 渡船');
    await refreshProjectDomain(project.id);
    await edit(
      volume('vol1', { subtitle: '当票', goal: '找账本', enemy: '债主' }),
      volume('vol2', { subtitle: '寻人', goal: '找到妹妹' }),
    );
    for (const [first, goal] of [
      [' · 雨夜', '找人'],
      ['', '赎人'],
    ] as const) {
      await outline(first, goal, ' · 夜航');
      await look(project.id);
      await rescanProjectDomain(project.id);
      expect(await volumes()).toEqual([
        ['雨夜', goal, '债主'],
        ['寻人', '找到妹妹', undefined],
      ]);
    }
  },
);

test.each(looks)(
  '%s tells volumes of one document from those that were there before',
  async (_, look) => {
    const outline = (...volumes: readonly string[]) =>
      write({ '大纲.md': `# 大纲\n\n## ${volumes.join('\n\n## ')}\n` });
    const [first, debts, guests] = [
      '第一卷 夜客（第一章至第四十章）\n林渡接手客栈。',
      '第二卷 乌家债（第四十一章至第八十章）\n旧主拿着契上门。',
      '第三卷 归客（第八十一章至第一百章）\n有人从冥河回来。',
    ] as const;
    const goal = (id: string, value: string) => ({
      path: `/archive/plot/volumes[${id}]/goal`,
      value,
    });
    const goals = async () =>
      (await archive())?.plot?.volumes?.map(({ title, goal }) => `${title} ${goal ?? ''}`);
    await outline(first, debts, guests);
    await refreshProjectDomain(project.id);
    await edit(goal('vol1', '守店'), goal('vol2', '保契'), goal('vol3', '认人'), {
      path: '/archive/plot/lines[旧契]/volumeId',
      value: 'vol2',
    });

    // One is written anew in the place of another.
    await outline(first, '第二卷 纸灯（第四十一章至第八十章）\n一盏灯烧不着。', guests);
    await look(project.id);
    await rescanProjectDomain(project.id);
    expect(await goals()).toEqual(['卷一 守店', '卷二 ', '卷三 认人']);

    // The agent makes one of two, while the author adds another.
    await outline(
      first,
      '第二卷 归客（第四十一章至第一百章）\n一盏灯烧不着。\n有人从冥河回来。',
      '第三卷 尾声\n客栈换了掌柜。',
    );
    await edit({ path: '/archive/plot/volumes[vol4]', op: 'delete' }, goal('vol3', '认人，点灯'));
    await look(project.id);
    await rescanProjectDomain(project.id);
    expect(await goals()).toEqual(['卷一 守店', '卷二 认人，点灯', '卷三 ']);

    // The plot lines of one that is gone do not go to the next that comes in its place.
    await outline(first, '第二卷 断桥\n桥断了。', '第三卷 归客\n一盏灯烧不着。');
    await look(project.id);
    await rescanProjectDomain(project.id);
    expect(await goals()).toEqual(['卷一 守店', '卷二 ', '卷三 认人，点灯']);
    expect((await archive())?.plot?.volumes?.[1]?.id).not.toBe('vol2');
  },
);

test('a new chapter changes no mark of those that are numbered in words', async () => {
  const lay = (...numbers: string[]) =>
    write(Object.fromEntries(numbers.map((number) => [`正文/第${number}章.md`, '雾。'])));
  const marks = async () =>
    (await archive())?.manuscript?.chapterIndex?.map(({ title, status }) => [title, status]);
  await lay('一', '十', '一百二十一');
  await refreshProjectDomain(project.id);
  // Whoever reports on it may say 10, and means no place in the list.
  await edit({ path: '/archive/manuscript/chapterIndex[10]/status', value: 'done' });
  await edit({ path: '/archive/manuscript/chapterIndex[2]/status', value: 'done' });
  const known = [
    ['第一章', undefined],
    ['第十章', 'done'],
    ['第一百二十一章', undefined],
  ];
  await lay('一百二十二');
  await refreshProjectDomain(project.id);
  expect(await marks()).toEqual([...known, ['第一百二十二章', undefined]]);
  await remove('正文/第一百二十二章.md');
  await refreshProjectDomain(project.id);
  expect(await marks()).toEqual(known);
  // It gets a title, and later another number.
  await move('正文/第十章.md', '正文/第十章 纸灯.md');
  await refreshProjectDomain(project.id);
  expect((await marks())?.[1]).toEqual(['第十章 纸灯', 'done']);
  await move('正文/第十章 纸灯.md', '正文/第九章 纸灯.md');
  await refreshProjectDomain(project.id);
  expect((await marks())?.[1]).toEqual(['第九章 纸灯', 'done']);
});

test('a report on a chapter that is not there leaves the archive at work', async () => {
  await write({ '正文/第1章 渡口.md': '雾。' });
  await refreshProjectDomain(project.id);
  const { updated } = await edit({
    path: '/archive/manuscript/chapterIndex[第一卷/7]/status',
    value: 'done',
  });
  expect(updated).toBe(true);
  await write({ '正文/第2章 红灯.md': '灯。' });
  await refreshProjectDomain(project.id);
  const chapters = (await archive())?.manuscript?.chapterIndex;
  expect(chapters?.map(({ title }) => title)).toEqual(['渡口', '红灯']);
});

test('foreshadowing goes along with its chapters, unless the agent has said where it is now', async () => {
  const lay = (...names: string[]) =>
    write(Object.fromEntries(names.map((name, at) => [`正文/第${at + 1}章 ${name}.md`, '雾。'])));
  await lay('渡口', '红灯', '还伞');
  await refreshProjectDomain(project.id);
  const foreshadow = (title: string, inChapter: number, outChapter: number) => ({
    path: `/archive/plot/foreshadows[${title}]`,
    value: { inChapter: `第 ${inChapter} 章 埋设`, outChapter: `第${outChapter}章 回收（计划）` },
  });
  await edit(foreshadow('伞', 1, 3), foreshadow('灯', 2, 18));
  for (const old of ['1章 渡口', '2章 红灯', '3章 还伞']) await remove(`正文/第${old}.md`);
  await lay('楔子', '渡口', '还伞', '红灯');
  await edit(foreshadow('伞', 2, 3));
  expect((await archive())?.plot?.foreshadows).toEqual([
    { title: '伞', inChapter: '第 2 章 埋设', outChapter: '第3章 回收（计划）' },
    { title: '灯', inChapter: '第 4 章 埋设', outChapter: '第18章 回收（计划）' },
  ]);
});

test.each(looks)('%s takes nobody for somebody who went before', async (_, look) => {
  const people = (...names: readonly string[]) =>
    write({ '人物库/索引.md': `# 角色库\n## ${names.join('\n## ')}\n` });
  const outline = (path: string, heading: string) =>
    write({ [`剧情库/${path}.md`]: `# ${heading}\n` });
  const chapter = (volume: string) => write({ [`正文/${volume}/第1章.md`]: '雾。' });
  await people('卡恩', '薇拉');
  await outline('第一卷', '第一卷 灰栏记');
  await outline('第一卷-幕1', '第一卷 · 幕1 伏击');
  await outline('第二卷', '第二卷 夜渡');
  await chapter('第一卷 灰栏记');
  await chapter('第二卷 夜渡');
  await refreshProjectDomain(project.id);
  const volume = (id: string) => `/archive/plot/volumes[${id}]`;
  await edit(
    { path: '/archive/characters/roles[卡恩]/arc', value: '赎罪' },
    { path: `${volume('vol1')}/acts[vol1-act1]/note`, value: '中箭' },
    { path: volume('vol2'), value: { title: '渡河之卷', goal: '过河' } },
    { path: '/archive/manuscript/chapterIndex[第二卷 夜渡/1]/status', value: 'done' },
  );

  await people('薇拉', '周五');
  await outline('第一卷-幕1', '第一卷 · 幕1 埋伏');
  await look(project.id);
  await outline('第一卷-幕2', '第一卷 · 幕2 归潮');
  // Another volume comes between the two.
  await outline('第二卷', '第二卷 断桥');
  await outline('第三卷', '第三卷 夜渡');
  await move('正文/第二卷 夜渡', '正文/第三卷 夜渡');
  await chapter('第二卷 断桥');
  await look(project.id);
  await rescanProjectDomain(project.id);

  const { characters, plot, manuscript } = (await archive()) ?? {};
  expect(characters?.roles?.map(({ name, arc }) => [name, arc])).toEqual([
    ['薇拉', undefined],
    ['周五', undefined],
  ]);
  expect(plot?.volumes?.map(({ title, goal }) => [title, goal])).toEqual([
    ['卷一', undefined],
    ['卷二', undefined],
    ['卷三', '过河'],
  ]);
  expect(plot?.volumes?.[0]?.acts?.map(({ note }) => note)).toEqual(['中箭', undefined]);
  expect(manuscript?.chapterIndex?.map(({ id, status }) => [id, status])).toEqual([
    ['第一卷 灰栏记/1', undefined],
    ['第二卷 断桥/1', undefined],
    ['第三卷 夜渡/1', 'done'],
  ]);
});

test.each(looks)('%s knows volumes without a name by their acts', async (_, look) => {
  const outline = (...volumes: readonly (readonly string[])[]) =>
    write(
      Object.fromEntries(
        volumes.flatMap((acts, index) => [
          [`剧情库/卷${index + 1}-卷纲.md`, `# 卷${index + 1} · 卷纲\n`],
          ...acts.map((act, at) => [`剧情库/卷${index + 1}-幕${at + 1}-${act}.md`, `# ${act}\n`]),
        ]),
      ),
    );
  await outline(['伏击', '落水'], ['渡河']);
  await refreshProjectDomain(project.id);
  await edit(
    { path: '/archive/plot/volumes[vol1]/goal', value: '守桥' },
    { path: '/archive/plot/volumes[vol2]/goal', value: '过河' },
    { path: '/archive/plot/lines', op: 'append', value: { volumeId: 'vol2', name: '旧债' } },
  );
  // Another one comes before them, and the first gets an act more.
  await remove('剧情库');
  await outline(['起风'], ['伏击', '追兵', '落水'], ['渡河']);
  await look(project.id);
  await rescanProjectDomain(project.id);
  const { volumes, lines } = (await archive())?.plot ?? {};
  expect(volumes?.map(({ title, goal }) => [title, goal])).toEqual([
    ['卷1', undefined],
    ['卷2', '守桥'],
    ['卷3', '过河'],
  ]);
  expect(lines).toMatchObject([{ volumeId: volumes?.[2]?.id }]);
});

test('an archive that an older program has written goes on as it was', async () => {
  const people = (...names: readonly string[]) =>
    write({ '人物库/索引.md': `# 角色库\n## ${names.join('\n## ')}\n` });
  const outline = (volume: string, name: string) =>
    write({ [`剧情库/${volume}.md`]: `# ${volume} · ${name}\n` });
  const [hero, clerk, scout] = ['洛恩\n身份：守桥人', '阿福\n身份：账房', '薇拉\n身份：斥候'];
  await people(hero, clerk, '老赵\n身份：船工', scout);
  await outline('卷1', '灯灭');
  await outline('卷2', '归潮');
  await refreshProjectDomain(project.id);
  const role = (name: string) => `/archive/characters/roles[${name}]`;
  await edit(
    { path: role('洛恩'), value: { arc: '过河' } },
    { path: role('老赵'), value: { arc: '死在桥上' } },
    { path: role('阿福'), value: { arc: '贪墨' } },
    { path: role('薇拉'), value: { name: '夜莺', title: '探子', arc: '还债' } },
    { path: '/archive/plot/volumes[vol2]', op: 'delete' },
  );
  await people(hero, clerk, scout);
  await refreshProjectDomain(project.id);
  // It did not keep what the documents had told, but marked what was gone, and listed what was left out.
  await changeProjectDomain(project.id, async (stored) => {
    const { told: _, ...older } = stored as ProjectDomain;
    const { characters, plot } = older.archive;
    const roles = characters?.roles?.map((row) =>
      row.name === '老赵' ? { ...row, source: { ...row.source, isGone: true } } : row,
    );
    const archive = { characters: { ...characters, roles }, plot: { ...plot, leftOut: ['卷2'] } };
    return { ...older, archive } as ProjectDomain;
  });

  // One of two gets another name, and somebody else comes for the other.
  await people('阿贵\n身份：郎中', '沈砚\n身份：守桥人', scout);
  // The next run is to hear of them by these names.
  await readFollowedDomain(project);
  const seen = async () => {
    const { characters, plot } = (await archive()) ?? {};
    const arcs = characters?.roles?.map(({ name, arc }) => `${name} ${arc ?? ''}`).sort();
    return [arcs, plot?.volumes?.map(({ title }) => title)];
  };
  const known = ['夜莺 还债', '沈砚 过河', '阿贵 '];
  expect(await seen()).toEqual([[...known, '老赵 死在桥上', '阿福 贪墨'].sort(), ['卷1']]);
  await rescanProjectDomain(project.id);
  expect(await seen()).toEqual([known.sort(), ['卷1', '卷2']]);
});

test('an archive that one of the first programs has written has each volume once', async () => {
  await write({
    '剧情库/卷1-卷纲.md': '# 卷1 · 卷纲\n\n## 目标\n守桥。\n',
    '剧情库/卷1-幕1-灯灭.md': '# 卷1 · 幕1 灯灭\n',
    '剧情库/卷2-卷纲.md': '# 卷2 · 卷纲\n过河。\n',
  });
  await refreshProjectDomain(project.id);
  await edit({ path: '/archive/plot/volumes[vol1]/goal', value: '守桥' });
  // It did not keep where acts are told.
  await changeProjectDomain(project.id, async (stored) => {
    const { told: _, ...older } = stored as ProjectDomain;
    const withoutPlaces = (key: string, value: unknown) =>
      key === 'acts' ? (value as PlotAct[]).map(({ source, ...act }) => act) : value;
    return JSON.parse(JSON.stringify(older), withoutPlaces);
  });
  await refreshProjectDomain(project.id);
  expect((await archive())?.plot?.volumes).toMatchObject([
    { id: 'vol1', goal: '守桥', acts: [{ id: 'vol1-act1' }] },
    { id: 'vol2' },
  ]);
});

test('a volume that the agent has planned with its plot line is the one of the later outline', async () => {
  const plot = {
    volumes: [{ id: 'vol1', subtitle: '开篇', goal: '守桥' }],
    lines: [{ volumeId: 'vol1', name: '旧债' }],
  };
  await applyProjectSiteUpdateFromRun(project.id, '', [{ plot }]);
  await write({ '大纲.md': '# 大纲\n\n## 第一卷 灯灭\n守。\n' });
  await refreshProjectDomain(project.id);
  expect((await archive())?.plot?.volumes).toMatchObject([{ id: 'vol1', goal: '守桥' }]);
});

test('a volume in the place of one that author and agent have struck has none of its plot lines', async () => {
  const first = '# 大纲\n\n## 第一卷 灯灭\n守。\n';
  await write({ '大纲.md': `${first}\n## 第二卷 旧契\n还债。\n` });
  await refreshProjectDomain(project.id);
  const line = { volumeId: 'vol2', name: '旧债' };
  await edit({ path: '/archive/plot/lines', op: 'append', value: line });
  await write({ '大纲.md': first });
  await refreshProjectDomain(project.id);
  await edit({ path: '/archive/plot/volumes[vol2]', op: 'delete' });
  await write({ '大纲.md': `${first}\n## 第二卷 断桥\n桥断了。\n` });
  await refreshProjectDomain(project.id);
  const { volumes = [], lines } = (await archive())?.plot ?? {};
  expect(lines).toMatchObject([line]);
  expect(volumes.map(({ id, title }) => [id === line.volumeId, title])).toEqual([
    [false, '卷一'],
    [false, '卷二'],
  ]);
});

test('volumes that the agent tells of in its first report stand there once', async () => {
  await write({ '剧情库/大纲.md': '# 大纲\n\n## 第一卷 灯灭\n守。\n\n## 第二卷 过河\n走。\n' });
  const volumes = [
    { id: 'vol1', subtitle: '灯灭', goal: '守桥' },
    { id: 'vol2', title: '第二卷', goal: '过河' },
  ];
  await applyProjectSiteUpdateFromRun(project.id, '', [{ plot: { volumes } }]);
  await rescanProjectDomain(project.id);
  const { plot } = (await archive()) ?? {};
  expect(plot?.volumes?.map(({ title, goal }) => [title, goal])).toEqual([
    ['卷一', '守桥'],
    ['卷二', '过河'],
  ]);
});

test.each(looks)('%s puts volumes of the documents among those of the agent', async (_, look) => {
  await write({ '大纲.md': '# 大纲\n\n七盏灯。\n\n- 第一卷：归港。\n' });
  await refreshProjectDomain(project.id);
  const volumes = [1, 2, 4].map((id) => ({ id: `vol${id}`, title: `第${id}卷`, goal: '找灯' }));
  await edit(...volumes.map((value) => ({ path: '/archive/plot/volumes', op: 'append', value })));
  const outline = '# 大纲\n\n七盏灯。\n\n## 第三卷 北礁\n走。\n\n## 第五卷 沉船\n下井。\n';
  await write({ '大纲.md': outline });
  await look(project.id);
  const ids = (await archive())?.plot?.volumes?.map(({ id }) => id);
  expect(ids).toEqual(['vol0', 'vol1', 'vol2', 'vol3', 'vol4', 'vol5']);
});

test('an act that is written into a known volume stands there at once', async () => {
  const act = (number: number, name: string) =>
    write({ [`剧情库/卷1-幕${number}-${name}.md`]: `# ${name}\n` });
  const acts = async () => {
    const { volumes = [] } = (await archive())?.plot ?? {};
    return volumes.flatMap(({ acts = [] }) =>
      acts.map(({ source, note }) => [source?.heading, note]),
    );
  };
  const row = (id: string) => `/archive/plot/volumes[vol1]/acts[${id}]`;
  await act(1, '伏击');
  await act(2, '落水');
  await refreshProjectDomain(project.id);
  await edit({ path: `${row('vol1-act1')}/note`, value: '中箭' });
  await edit({ path: row('vol1-act2'), op: 'delete' });

  await act(3, '渡河');
  await refreshProjectDomain(project.id);
  const known = [
    ['伏击', '中箭'],
    ['渡河', undefined],
  ];
  expect(await acts()).toEqual(known);
  // The round that writes it may tell of it as well.
  await act(4, '追兵');
  await edit({ path: `${row('vol1-act4')}/note`, value: '断桥' });
  expect(await acts()).toEqual([...known, ['追兵', '断桥']]);
});

test('what the agent strikes in the round that writes it stays away', async () => {
  await refreshProjectDomain(project.id);
  await write({
    '设计库/术语表.md': '# 术语表\n- 灰潮：尘\n',
    '剧情库/大纲.md': '# 大纲\n七盏灯。\n',
  });
  const path = { rules: '/archive/settings/rules', volumes: '/archive/plot/volumes' };
  await edit(
    { path: `${path.rules}[术语表]`, op: 'delete' },
    { path: path.rules, op: 'append', value: { title: '灰潮' } },
    { path: `${path.volumes}[vol0]`, op: 'delete' },
    { path: path.volumes, op: 'append', value: { id: 'vol1', title: '卷1' } },
  );
  await refreshProjectDomain(project.id);
  const { settings, plot } = (await archive()) ?? {};
  const rows = [...(settings?.rules ?? []), ...(plot?.volumes ?? [])];
  expect(rows.map(({ title }) => title)).toEqual(['灰潮', '卷1']);
});

const whole = { '剧情库/大纲.md': '# 大纲\n还债。\n## 第一卷 灯灭\n守。\n## 第二卷 过河\n走。\n' };
const single = (number: number) => ({
  [`剧情库/卷${number}-卷纲.md`]: `# 卷${number} · 卷纲\n## 敌人\n- 船帮\n`,
});
test.each([
  ['an act', whole, { '剧情库/卷2-幕1-渡口.md': '# 卷2 幕1 渡口\n' }],
  ['an outline of its own', whole, single(1)],
  ['the outline of the whole work', { ...single(1), ...single(2) }, whole],
])('%s leaves the volumes what is known of them', async (_, before, added) => {
  await write(before);
  await refreshProjectDomain(project.id);
  const goal = (id: string) => `/archive/plot/volumes[${id}]/goal`;
  await edit({ path: goal('vol1'), value: '守桥' }, { path: goal('vol2'), value: '找灯' });
  await write(added);
  for (const [, look] of looks) {
    await look(project.id);
    const { volumes } = (await archive())?.plot ?? {};
    expect(volumes?.map((volume) => volume.goal)).toEqual([undefined, '守桥', '找灯']);
  }
});

test('a new part of a rule stands there also where the agent has worded another', async () => {
  const describe = (...titles: readonly string[]) =>
    write({ '设计库/桥.md': ['# 桥', ...titles.map((title) => `## ${title}\n有价。`)].join('\n') });
  await describe('过桥', '退账', '点灯');
  await refreshProjectDomain(project.id);
  const part = (title: string) => `/archive/settings/rules[桥]/subrules[${title}]`;
  await edit(
    { path: `${part('过桥')}/note`, value: '留下一样东西' },
    { path: part('点灯'), op: 'delete' },
  );
  await describe('过桥', '夜路', '点灯');
  await refreshProjectDomain(project.id);
  const [rule] = (await archive())?.settings?.rules ?? [];
  expect(rule?.subrules?.map(({ title, note }) => [title, note])).toEqual([
    ['过桥', '留下一样东西'],
    ['夜路', '有价。'],
  ]);
});

test.each(looks)(
  '%s finds an act that an agent has told of anew in another volume',
  async (_, look) => {
    const act = (place: string, name: string) => ({
      [`剧情库/卷${place}-${name}.md`]: `# ${name}\n`,
    });
    await write({ ...act('1-幕1', '空塔'), ...act('2-幕1', '雾市') });
    await refreshProjectDomain(project.id);
    await move('剧情库/卷2-幕1-雾市.md', '剧情库/卷1-幕2-雾市.md');
    await edit(
      { path: '/archive/plot/volumes[vol2]', op: 'delete' },
      {
        path: '/archive/plot/volumes[vol1]',
        op: 'merge',
        value: { acts: [{ id: 'vol1-act2', title: '幕1-2', note: '只收名字' }] },
      },
    );
    await look(project.id);
    const { volumes = [] } = (await archive())?.plot ?? {};
    expect(
      volumes.map(({ acts }) => acts?.map(({ note, source }) => [source?.heading, note])),
    ).toEqual([
      [
        ['空塔', undefined],
        ['雾市', '只收名字'],
      ],
    ]);
  },
);

test.each([
  ['a father who is new takes the name of his son', ['金九爷', '金十爷', '柳三娘'], '金十爷'],
  ['two swap their names', ['柳三娘', '金九爷'], '柳三娘'],
  ['one gets another name and position', ['金小九', '柳三娘'], '金小九'],
])('%s, and all are who they were', async (_, names, heir) => {
  const rows = {
    father: '铁匠 | 61 | 回到北方 | 儿子',
    son: '药铺学徒 | 19 | 把方子传下去 | 师父',
    healer: '郎中 | 40 | 还清父亲的债 | 徒弟',
  };
  const table = (...people: readonly (readonly [string, string])[]) =>
    write({
      '人物.md': `# 人物\n| 姓名 | 身份 | 年龄 | 要什么 | 家人 |\n|--|--|--|--|--|\n${people
        .map(([name, row]) => `| ${name} | ${row} |`)
        .join('\n')}`,
    });
  await table(['金九爷', rows.son], ['柳三娘', rows.healer]);
  await refreshProjectDomain(project.id);
  await edit(
    { path: '/archive/characters/roles[金九爷]/arc', value: '出师' },
    { path: '/archive/characters/roles[柳三娘]/relations', value: [{ target: '金九爷' }] },
  );
  const son = names.includes('金小九') ? rows.son.replace('药铺学徒', '坐堂大夫') : rows.son;
  const told = names.length > 2 ? [rows.father, son, rows.healer] : [son, rows.healer];
  await table(...names.map((name, at) => [name, told[at] ?? ''] as const));
  await rescanProjectDomain(project.id);
  const { roles = [] } = (await archive())?.characters ?? {};
  expect(roles.map(({ name }) => name)).toEqual(names);
  expect(roles.filter(({ arc }) => arc).map(({ name }) => name)).toEqual([heir]);
  expect(roles.at(-1)?.relations).toEqual([{ target: heir }]);
});

test('a rule that the agent has read in a table remains one with a document and a name of its own', async () => {
  const source = { file: '设定/规矩.md', heading: '规矩' };
  const table = (...rows: readonly string[]) =>
    write({ [source.file]: `# 规矩\n| 名称 | 说明 |\n|--|--|\n${rows.join('\n')}\n` });
  await table('| 骨笛 | 听见第三声必须停下 |', '| 夜禁 | 子时以后不点灯 |', '| 船税 | 十抽一 |');
  await refreshProjectDomain(project.id);
  const rules = [
    { title: '骨笛', note: '听见第三声必须停下', source },
    { title: '夜禁', note: '子时以后不点灯', source },
    { title: '船税', note: '十抽一', source },
  ];
  await edit(
    { path: '/archive/settings/rules[规矩]', op: 'delete' },
    { path: '/archive/settings/rules', op: 'append', value: rules },
  );
  await table('| 夜禁 | 子时以后不点灯 |', '| 船税 | 十抽一 |');
  await write({ '设定/走阴.md': '# 走阴\n听见第三声必须停下。\n' });
  await rescanProjectDomain(project.id);
  const titles = (await archive())?.settings?.rules?.map(({ title }) => title).sort();
  expect(titles).toEqual(['夜禁', '船税', '走阴'].sort());
});

test('what the agent has read in the sections of a rule stays with a rescan, below the rule or beside it', async () => {
  const describe = (...more: readonly string[]) =>
    write({
      '设定/律法.md': ['# 总则', '## 机械', '- 铁雨', '## 律法', '- 限煤令', ...more].join('\n'),
    });
  const named = (...titles: readonly string[]) => titles.map((title) => ({ title }));
  const rules = async () =>
    (await archive())?.settings?.rules?.map(({ title, subrules }) => [
      title,
      ...(subrules ?? []).map((part) => part.title),
    ]);
  const path = '/archive/settings/rules';
  await describe('## 附则', '略。');
  await edit(
    { path: `${path}[总则]/subrules`, value: named('铁雨', '限煤令', '附则') },
    { path: `${path}[总则]/subrules[附则]`, op: 'merge', value: { note: '以后再定。' } },
  );
  await rescanProjectDomain(project.id);
  expect(await rules()).toEqual([['总则', '铁雨', '限煤令', '附则']]);
  await describe('## 补遗', '略。');
  await rescanProjectDomain(project.id);
  expect((await rules())?.[0]?.sort()).toEqual(['总则', '铁雨', '限煤令', '补遗'].sort());

  await edit(
    { path: `${path}[总则]`, op: 'delete' },
    { path, op: 'append', value: { title: '机械', subrules: named('铁雨') } },
    { path, op: 'append', value: { title: '律法', subrules: named('限煤令') } },
  );
  await rescanProjectDomain(project.id);
  expect(await rules()).toEqual([
    ['机械', '铁雨'],
    ['律法', '限煤令'],
  ]);
});

test.each(looks)('%s knows people whose documents are put into one', async (_, look) => {
  const sections = ['霍司钟\n身份：总督', '霍听澜\n身份：调音师'];
  await write({ '人物/霍司钟.md': `# ${sections[0]}`, '人物/霍听澜.md': `# ${sections[1]}` });
  await look(project.id);
  await remove('人物');
  await write({ '人物/霍家父女.md': `# 霍家父女\n## ${sections.join('\n## ')}` });
  await look(project.id);
  const roles = (await archive())?.characters?.roles;
  expect(roles?.map(({ name, title }) => [name, title])).toEqual([
    ['霍司钟', '总督'],
    ['霍听澜', '调音师'],
  ]);
});

test.each(looks)(
  '%s follows a prologue that becomes the first volume, and the last one that becomes 终卷',
  async (_, look) => {
    await write({ '大纲.md': '# 大纲\n## 序卷 旧炉\n点火。\n## 第一卷 铁雨\n爆炸。' });
    await look(project.id);
    await edit({
      path: '/archive/plot/volumes[vol1]/acts',
      value: [{ id: 'vol1-act1', title: '幕1-1 炉前' }],
    });
    await write({ '大纲.md': '# 大纲\n## 第一卷 旧炉\n点火。\n## 终卷 铁雨\n爆炸。' });
    await look(project.id);
    const { volumes } = (await archive())?.plot ?? {};
    expect(volumes?.map(({ title, docs }) => [title, docs?.[0]?.title])).toEqual([
      ['卷一', '旧炉'],
      ['终卷', '铁雨'],
    ]);
    expect(volumes?.[1]?.acts?.[0]?.title).toBe('幕1-1 炉前');
  },
);

test('the outline of a whole work is no volume once it tells only of the volumes', async () => {
  const describe = (text: string) =>
    write({ '大纲.md': `# 《铁雨城》大纲\n${text}## 第一卷 铁雨\n爆炸。` });
  for (const text of ['', '主题：听。\n', '']) {
    await describe(text);
    await rescanProjectDomain(project.id);
  }
  expect((await archive())?.plot?.volumes?.map(({ title }) => title)).toEqual(['卷一']);
});

test('a rule that is only a table keeps what the agent has read in it under a new heading', async () => {
  const table = '| 规则 | 内容 |\n| --- | --- |\n| 工资帽 | 一个月八万 |\n';
  await write({ '设定/赛制.md': `# 赛制\n${table}`, '设定/县城.md': '# 县城\n一条河。\n' });
  await refreshProjectDomain(project.id);
  const subrules = [{ title: '工资帽', note: '一个月八万' }];
  await edit({ path: '/archive/settings/rules[赛制]', value: { note: '五条。', subrules } });
  await write({ '设定/赛制.md': `# 联赛规矩\n${table}` });
  await rescanProjectDomain(project.id);
  const rules = (await archive())?.settings?.rules?.map(({ title, note }) => [title, note]);
  expect(rules).toEqual([
    ['县城', '一条河。'],
    ['联赛规矩', '五条。'],
  ]);
  expect((await archive())?.settings?.rules?.[1]?.subrules).toEqual(subrules);
});

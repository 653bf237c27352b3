import { mkdir, readdir, readFile, rename, rm, truncate, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { dramaDocuments, novelDocuments, writeDocuments } from '../../../e2e/sampleWorks';
import type { JsonRecord } from '../../../shared/jsonValues';
import { NEW_WORK_DESCRIPTIONS } from '../../../shared/newWorks';
import type { ProjectRecord } from '../../../shared/records/project';
import { desktop } from '../../desktop/port';
import { createProject } from '../newProject';
import { deleteProject, renameProject } from '../projectStore';
import {
  applyProjectSiteUpdateFromRun,
  readFollowedDomain,
  refreshProjectDomain,
  rescanProjectDomain,
} from './archive';
import { domainFilePath, readProjectDomain } from './archiveFile';
import { getProjectScene } from './sceneFile';

let project: ProjectRecord;
let told: unknown[][];

beforeEach(async () => {
  told = [];
  const page = { isDestroyed: () => false, send: (...message: unknown[]) => told.push(message) };
  const window = { isDestroyed: () => false, webContents: page };
  desktop.BrowserWindow.getAllWindows = () => [window] as never;
  project = await createProject({ name: '雾渡长河' });
  await writeDocuments(project.folderPath, novelDocuments(3));
});
afterEach(() => deleteProject(project.id));

const read = async () => (await readProjectDomain(project.id)).domain;
const update = (call: JsonRecord) => applyProjectSiteUpdateFromRun(project.id, '写好了。', [call]);
const UPDATED = ['projects:domainUpdated', { projectId: expect.any(String) }];
const refreshing = (refreshing: boolean) => [
  'projects:domainRefreshing',
  { projectId: expect.any(String), refreshing },
];

test('a novel’s documents fill every page of its archive', async () => {
  await refreshProjectDomain(project.id);
  expect(told).toEqual([refreshing(true), refreshing(false), UPDATED]);
  const domain = await read();
  expect(domain?.archive).toMatchObject({
    profile: { name: '雾渡长河', oneLine: '守桥人替河还债', genre: '玄幻 · 群像' },
    settings: { rules: [{ title: '河的规矩', note: '过河要留一样东西。', subrules: [{}, {}] }] },
    characters: {
      roles: [
        { name: '卡恩' },
        { name: '洛恩', kind: 'lead' },
        { name: '薇拉' },
        { name: '陆崇山' },
      ],
    },
    plot: { volumes: [{ id: 'vol1', acts: [{}, {}], docs: [{}] }, { id: 'vol2' }] },
    manuscript: { chapter: { number: 3, title: '渡口3' }, chapterIndex: { length: 3 } },
  });
  expect(domain?.view?.overview?.sections).toHaveLength(5);

  told = [];
  expect(await readFollowedDomain(project)).toEqual(domain);
  expect(told).toEqual([]);

  // A run that wrote a chapter and reported nothing.
  await writeDocuments(project.folderPath, { '正文/第4章.md': '四个字。' });
  await refreshProjectDomain(project.id);
  expect((await read())?.archive).toMatchObject({
    ...domain?.archive,
    manuscript: { chapter: { number: 4, title: '', wordCount: 4 }, chapterIndex: { length: 4 } },
  });

  // Its author has undone that: the documents are as the run before had found them.
  await rm(join(project.folderPath, '正文/第4章.md'));
  expect((await readFollowedDomain(project))?.archive.manuscript?.chapterIndex).toHaveLength(3);
});

test('documents that a run writes fill the pages that were empty', async () => {
  const { id, folderPath } = await createProject({ name: '新河' });
  await refreshProjectDomain(id);
  await writeDocuments(folderPath, novelDocuments(1));
  await refreshProjectDomain(id);
  expect((await readProjectDomain(id)).domain?.archive).toMatchObject({
    settings: { rules: { length: 1 } },
    characters: { roles: { length: 4 } },
    plot: { volumes: { length: 2 } },
  });
  await deleteProject(id);
});

test('a work whose disk is away leaves no empty archive behind', async () => {
  const { folderPath } = project;
  await rename(folderPath, `${folderPath}.away`);
  await refreshProjectDomain(project.id);
  await expect(rescanProjectDomain(project.id)).rejects.toThrow('作品文件夹不存在');
  expect(await read()).toBeNull();
  await rename(`${folderPath}.away`, folderPath);
  await refreshProjectDomain(project.id);
  expect((await read())?.archive).toMatchObject({ characters: { roles: { length: 4 } } });
});

test('a short drama is read by the roles of its files', async () => {
  const drama = await createProject({
    name: '夜班电梯',
    scene: 'short-drama',
    description: '一部梯',
  });
  await writeDocuments(drama.folderPath, dramaDocuments);
  await refreshProjectDomain(drama.id);
  expect((await readProjectDomain(drama.id)).domain).toMatchObject({
    template: 'short-drama',
    binding: { pages: {} },
    archive: {
      profile: { name: '夜班电梯', storyLine: '一部梯', genre: '短剧' },
      settings: { rules: [{ title: '平台与受众' }, { title: '一句话' }] },
      characters: {
        roles: [
          { name: '林晚', kind: 'lead' },
          { name: '周浔', kind: 'villain' },
        ],
      },
    },
  });

  // No document names its title and genre: what the agent reports stays, else the project's name counts.
  const profileOf = async () => (await readProjectDomain(drama.id)).domain?.archive.profile;
  await renameProject(drama.id, '夜班');
  await refreshProjectDomain(drama.id);
  expect(await profileOf()).toMatchObject({ name: '夜班', genre: '短剧' });
  const call = { profile: { name: '《十三层半》', genre: '悬疑' } };
  await applyProjectSiteUpdateFromRun(drama.id, '', [call]);
  await renameProject(drama.id, '夜班二稿');
  await refreshProjectDomain(drama.id);
  expect(await profileOf()).toMatchObject({ name: '十三层半', genre: '悬疑', storyLine: '一部梯' });
  await deleteProject(drama.id);
});

test('what stands for the description of a new drama is not its story', async () => {
  const description = NEW_WORK_DESCRIPTIONS['short-drama'];
  const drama = await createProject({ name: '夜班电梯', scene: 'short-drama', description });
  const sheet = await readFile(join(drama.folderPath, '00-创作总表.md'), 'utf8');
  expect(sheet).toContain('- 一句话：待补充\n');
  await refreshProjectDomain(drama.id);
  const path = domainFilePath(drama.id);
  const stored = JSON.parse(await readFile(path, 'utf8'));
  expect(stored.archive.profile).toEqual({ name: '夜班电梯', genre: '短剧' });
  const profile = { name: '夜班电梯', oneLine: description, storyLine: description };
  await writeFile(path, JSON.stringify({ ...stored, archive: { profile } }));
  expect((await readProjectDomain(drama.id)).domain?.archive.profile).toEqual({ name: '夜班电梯' });
  await deleteProject(drama.id);
});

test('the pages follow the folders that the author uses', async () => {
  for (const folder of ['设计库', '人物库', '剧情库', '正文']) {
    await rm(join(project.folderPath, folder), { recursive: true });
  }
  await writeDocuments(project.folderPath, {
    '设定/世界.md': '# 世界',
    '世界观/a.md': '',
    '人物设定/反派.md': '# 反派\n## 陆崇山，债主\n',
    '大綱/总纲.md': '# 第一卷 灰栏记\n',
    '章节/卷一/第1章.md': '雾。',
  });
  await rescanProjectDomain(project.id);
  const domain = await read();
  expect(domain?.archive).toMatchObject({
    settings: { rules: [{ title: '世界' }] },
    characters: { roles: [{ name: '陆崇山', kind: 'villain', title: '债主' }] },
    plot: { volumes: [{ title: '卷一', docs: [{ title: '灰栏记' }] }] },
    manuscript: { chapterIndex: [{ id: '卷一/1', number: 1 }] },
  });
  expect(domain?.binding.pages.settings).toEqual({
    dirs: ['设定/'],
    note: '模板默认 设计库/，本项目用 设定/',
  });
  const folderOf = async () => (await getProjectScene(project.id)).pages[1]?.sourcePath;
  expect(await folderOf()).toBe('设定/');
  const scene = { pages: [{ id: 'settings', sourcePath: '世界观/' }] };
  await writeDocuments(project.folderPath, { '.inkloom/scene.json': JSON.stringify(scene) });
  expect(await folderOf()).toBe('世界观/');
});

test('one report carries rows, to-dos, a cover and single edits', async () => {
  await refreshProjectDomain(project.id);
  const before = await read();
  await writeDocuments(project.folderPath, { '成品/封面.png': 'png' });
  const result = await update({
    profile: { storyLine: '洛恩守着一座会记账的桥。' },
    todos: [{ label: '写第四章', scope: 'short' }],
    cover: './成品/封面.png',
    edits: [
      { path: '/archive/characters/roles[薇拉]', value: { kind: 'support', status: 'maybe' } },
      { path: '/archive/plot/lines', op: 'append', value: { volumeId: 'vol1', name: '还债' } },
    ],
  });
  expect(result).toEqual({ content: '写好了。', updated: true });
  const after = await read();
  expect(after).toMatchObject({
    cover: '成品/封面.png',
    todos: [{ label: '写第四章' }],
    archive: {
      profile: { name: '雾渡长河', storyLine: '洛恩守着一座会记账的桥。' },
      plot: { lines: [{ name: '还债' }], volumes: before?.archive.plot?.volumes },
      characters: { graph: { radial: { nodes: { length: 4, 0: { id: '洛恩' } } } } },
    },
  });
  const vera = before?.archive.characters?.roles?.find(({ name }) => name === '薇拉');
  expect(after?.archive.characters?.roles).toContainEqual({ ...vera, kind: 'support' });
  expect(after?.archive.settings).toEqual(before?.archive.settings);
});

test.each([
  ['a page that is no record', { path: '/archive/characters', value: '人物' }],
  ['a list that is none', { path: '/archive/characters/roles', value: { name: '洛恩' } }],
  ['a row that is no record', { path: '/archive/characters/roles', op: 'append', value: '洛恩' }],
  [
    'relations that are no list',
    { path: '/archive/characters/roles[洛恩]/relations', value: '友' },
  ],
  ['a text that is none', { path: '/archive/characters/roles[洛恩]/title', value: { zh: '友' } }],
  ['the archive itself', { path: '/archive', op: 'delete' }],
  ['its binding', { path: '/binding', op: 'delete' }],
])('an edit that spoils %s voids the whole report', async (_what, edit) => {
  await refreshProjectDomain(project.id);
  const before = await readFile(domainFilePath(project.id), 'utf8');
  const good = { path: '/archive/profile/genre', value: '都市' };
  expect(await update({ profile: { name: '新名' }, edits: [good, edit] })).toMatchObject({
    updated: false,
  });
  expect(await readFile(domainFilePath(project.id), 'utf8')).toBe(before);
});

test('a block in the reply counts where the tool said nothing, and always goes', async () => {
  const block = (name: string) =>
    `写好了。\n\n\`\`\`inkloom-project-site\n{"profile":{"name":"${name}"}}\n\`\`\``;
  const call = { profile: { name: '甲' } };
  expect(await applyProjectSiteUpdateFromRun(project.id, block('乙'), [call])).toEqual({
    content: '写好了。',
    updated: true,
  });
  expect((await read())?.archive.profile?.name).toBe('甲');
  await applyProjectSiteUpdateFromRun(project.id, block('乙'));
  expect((await read())?.archive.profile?.name).toBe('乙');
  // It names one person, and no other goes.
  const people = (await read())?.archive.characters?.roles?.length;
  const said = '{"characters":{"roles":[{"name":"薇拉","arc":"过河"}]}}';
  await applyProjectSiteUpdateFromRun(project.id, said);
  expect((await read())?.archive.characters?.roles).toHaveLength(people ?? 0);
  expect(await applyProjectSiteUpdateFromRun('gone', block('丙'))).toEqual({
    content: '写好了。',
    updated: false,
  });
});

test('a cover that is no image of the project leaves the old one', async () => {
  await writeDocuments(project.folderPath, { '成品/a.png': '', '成品/b.bmp': '' });
  await update({ cover: '成品/a.png' });
  for (const cover of ['成品/b.bmp', '成品/c.png', '../a.png', 'c:/a.png', '成品']) {
    await update({ cover, profile: { genre: cover } });
    expect(await read()).toMatchObject({
      cover: '成品/a.png',
      archive: { profile: { genre: cover } },
    });
  }
  await update({ edits: [{ path: '/cover', value: '成品/c.png' }] });
  expect((await read())?.cover).toBe('成品/a.png');
  await update({ edits: [{ path: '/cover', op: 'delete' }] });
  expect(await read()).not.toHaveProperty('cover');
});

const VOLUME = '/archive/plot/volumes[vol1]';
test.each([
  { path: `${VOLUME}/acts`, op: 'append', value: { title: '幕1 上桥', chapters: ['第 1-3 章'] } },
  { path: `${VOLUME}/acts`, value: null },
  { path: `${VOLUME}/docs`, value: null },
  { path: '/archive/manuscript/chapterIndex[1]/title', value: null },
])('an archive stays at work with what an agent leaves out: %j', async (edit) => {
  await refreshProjectDomain(project.id);
  const { updated } = await update({
    edits: [edit, { path: '/archive/profile/genre', value: '悬疑' }],
  });
  expect(updated).toBe(true);
  await writeDocuments(project.folderPath, { '正文/第4章.md': '四个字。' });
  await refreshProjectDomain(project.id);
  expect((await read())?.archive).toMatchObject({
    profile: { genre: '悬疑' },
    manuscript: { chapterIndex: { length: 4 } },
  });
});

test('a rescan follows the documents and keeps what the agent knows of them', async () => {
  await refreshProjectDomain(project.id);
  await update({
    edits: [
      { path: '/archive/characters/roles[薇拉]/status', value: 'canon' },
      { path: '/archive/characters/roles[无名]/kind', value: 'idea' },
      {
        path: '/archive/characters/roles[船医]',
        value: { kind: 'support', source: { file: '正文/第3章 渡口3.md', heading: '渡口3' } },
      },
      {
        path: '/archive/characters/roles[大副]',
        value: { kind: 'support', source: { file: '人物库/索引.md', heading: '次要人物' } },
      },
      { path: '/archive/settings/map/summary', value: '一条河' },
    ],
  });
  await rm(join(project.folderPath, '人物库', '卡恩.md'));
  await writeDocuments(project.folderPath, { '正文/第4章 灯.md': '新的一章' });
  told = [];
  await rescanProjectDomain(project.id);
  expect(told).toEqual([refreshing(true), refreshing(false), UPDATED]);
  const archive = (await read())?.archive;
  expect(archive?.characters?.roles?.map(({ name }) => name)).toEqual([
    '洛恩',
    '薇拉',
    '陆崇山',
    '无名',
    // Found by the agent in a chapter, which does not decide who is there.
    '船医',
    // And in a list below the others.
    '大副',
  ]);
  expect(archive?.characters?.roles?.[1]?.status).toBe('canon');
  expect(archive?.manuscript?.chapter).toMatchObject({ number: 4, wordCount: 4 });
  expect(archive?.settings?.map?.summary).toBe('一条河');
});

test('a rescan leaves a document away whose rules the agent has told of one by one', async () => {
  const { id, folderPath } = await createProject({ name: '当铺' });
  await writeDocuments(folderPath, { '设定集.md': '# 设定集\n## 规矩\n### 灯\n灯灭关门。\n' });
  await refreshProjectDomain(id);
  const value = { title: '灯', source: { file: '设定集.md', heading: '灯' } };
  const edits = [
    { path: '/archive/settings/rules[设定集]', op: 'delete' },
    { path: '/archive/settings/rules', op: 'append', value },
  ];
  await applyProjectSiteUpdateFromRun(id, '', [{ edits }]);
  await rescanProjectDomain(id);
  const { settings } = (await readProjectDomain(id)).domain?.archive ?? {};
  expect(settings?.rules?.map(({ title }) => title)).toEqual(['灯']);
  await deleteProject(id);
});

test.each([true, false])(
  'a rescan leaves alone what the agent has read in the tables of a work: volumes with their place %s',
  async (isPlaced) => {
    const { id, folderPath } = await createProject({ name: '灰星' });
    const table = (title: string) =>
      `# ${title}\n按先后排列。\n\n| 名称 | 说明 |\n|---|---|\n| 灰港 | 离港 |\n`;
    await writeDocuments(folderPath, {
      '设定/术语表.md': table('术语表'),
      '设定/分卷大纲.md': table('分卷大纲'),
    });
    await refreshProjectDomain(id);
    const placeIn = (heading: string) => ({ file: `设定/${heading}.md`, heading });
    const terms = ['灰潮', '星门', '回声'].map((title) => ({
      title,
      note: `${title}是什么`,
      source: placeIn('术语表'),
    }));
    const volumes = [1, 2, 3].map((number) => ({
      id: `vol${number}`,
      title: `卷${number}`,
      goal: `离港${number}`,
      ...(isPlaced && { docs: [{ title: '大纲', source: placeIn('分卷大纲') }] }),
    }));
    const edits = [
      { path: '/archive/settings/rules[术语表]', op: 'delete' },
      { path: '/archive/settings/rules', op: 'append', value: terms },
      { path: '/archive/plot/volumes[vol0]', op: 'delete' },
      { path: '/archive/plot/volumes', op: 'append', value: volumes },
    ];
    await applyProjectSiteUpdateFromRun(id, '', [{ edits }]);
    await rescanProjectDomain(id);
    const known = { settings: { rules: terms }, plot: { volumes } };
    expect((await readProjectDomain(id)).domain?.archive).toMatchObject(known);
    // Another writer may have left out what the documents told.
    const { told: _, ...domain } = JSON.parse(await readFile(domainFilePath(id), 'utf8'));
    await writeFile(domainFilePath(id), JSON.stringify(domain));
    await rescanProjectDomain(id);
    expect((await readProjectDomain(id)).domain?.archive).toMatchObject(known);
    // It goes along with the tables.
    await rename(join(folderPath, '设定'), join(folderPath, '设定库'));
    await rescanProjectDomain(id);
    const moved = JSON.parse(JSON.stringify(known).replaceAll('设定/', '设定库/'));
    expect((await readProjectDomain(id)).domain?.archive).toMatchObject(moved);
    await deleteProject(id);
  },
);

test.each(['novel', 'short-drama'] as const)(
  'ten runs and an author who writes on lose nobody of a %s',
  async (scene) => {
    const { id, folderPath } = await createProject({ name: '长河', scene });
    const write = (path: string, text: string) => writeDocuments(folderPath, { [path]: text });
    await write('人物库/索引.md', '# 角色库\n## 主角：洛恩\n');
    await write(scene === 'novel' ? '设计库/规矩.md' : '故事/规矩.md', '# 河\n## 桥\n灯。\n');
    await rescanProjectDomain(id);
    const names = ['洛恩'];
    for (let run = 1; run <= 10; run += 1) {
      names.push(`甲${run}`);
      const person = { name: `甲${run}`, arc: `弧${run}`, relations: [{ target: '洛恩' }] };
      const edits = [
        { path: '/archive/characters/roles', op: 'append', value: person },
        { path: '/archive/settings/rules', op: 'append', value: { title: `规矩${run}` } },
        { path: '/archive/settings/rules', op: 'append', value: { title: '桥' } },
        {
          path: '/archive/plot/volumes',
          op: 'append',
          value: { id: `v${run}`, title: `卷${run}` },
        },
      ];
      await applyProjectSiteUpdateFromRun(id, '', [{ edits }]);
      // Somebody whom the agent invented gets a document, and somebody else comes and goes.
      if (run % 2) await write(`人物库/甲${run}.md`, `# 甲${run}\n身份：船工\n## 童年\n`);
      await write('人物库/过客.md', run % 3 ? '# 过客\n## 童年\n' : '');
      await rescanProjectDomain(id);
    }
    const { characters, settings, plot } = (await readProjectDomain(id)).domain?.archive ?? {};
    const known = characters?.roles?.filter(({ name }) => name !== '过客') ?? [];
    expect(known.map(({ name }) => name).sort()).toEqual(names.sort());
    for (const { name, arc, title, relations } of known.filter(({ name }) => name !== '洛恩')) {
      const run = Number(name.slice(1));
      expect({ arc, title, relations }).toEqual({
        arc: `弧${run}`,
        title: run % 2 ? '船工' : undefined,
        relations: [{ target: '洛恩' }],
      });
    }
    expect(characters?.graph?.radial.nodes).toHaveLength(characters?.roles?.length ?? 0);
    expect(settings?.rules?.map(({ title }) => title)).toEqual([
      '河',
      ...Array.from({ length: 10 }, (_, run) => `规矩${run + 1}`),
    ]);
    expect(plot?.volumes).toHaveLength(10);
    await deleteProject(id);
  },
);

const [first, second] = [
  { id: 'vol1', title: '卷1', goal: '离港' },
  { id: 'vol2', title: '卷2', goal: '加冕' },
];
const VOLUMES = '/archive/plot/volumes';
test.each([
  [
    {
      path: VOLUMES,
      value: [
        { ...second, title: '卷1' },
        { ...first, title: '卷2' },
      ],
    },
    { path: '/archive/settings/rules', value: [{ title: '星门' }, { title: '灰潮' }] },
  ],
  [
    { path: `${VOLUMES}[vol1]`, op: 'merge', value: { title: '卷2' } },
    { path: `${VOLUMES}[vol2]`, op: 'merge', value: { title: '卷1' } },
    { path: '/archive/settings', value: { rules: [{ title: '星门' }] } },
    { path: '/archive/settings', value: { rules: [{ title: '星门' }, { title: '灰潮' }] } },
  ],
])('what a report puts into another order stands so: %j', async (...edits) => {
  const { id } = await createProject({ name: '灰星' });
  const rules = [{ title: '灰潮' }, { title: '星门' }];
  const archive = { settings: { rules }, plot: { volumes: [first, second] } };
  await applyProjectSiteUpdateFromRun(id, '', [archive]);
  await applyProjectSiteUpdateFromRun(id, '', [{ edits }]);
  expect((await readProjectDomain(id)).domain?.archive).toMatchObject({
    settings: { rules: [{ title: '星门' }, { title: '灰潮' }] },
    plot: {
      volumes: [
        { title: '卷1', goal: '加冕' },
        { title: '卷2', goal: '离港' },
      ],
    },
  });
  await deleteProject(id);
});

test('a new volume arrives with the next update, one that was merged stays away', async () => {
  await refreshProjectDomain(project.id);
  const volumes = async () =>
    (await read())?.archive.plot?.volumes?.map(({ title, goal }) => [title, goal]);
  await update({
    plot: { volumes: [{ id: 'vol1', goal: '过河' }] },
    edits: [{ path: '/archive/plot/volumes[vol2]', op: 'delete' }],
  });
  await writeDocuments(project.folderPath, {
    '剧情库/卷0.md': '# 卷0 · 前传\n',
    '剧情库/卷3.md': '# 卷3 · 卷纲\n',
  });
  await update({ todos: [{ label: '写下一卷' }] });
  const expected = [
    ['卷0', undefined],
    ['卷1', '过河'],
    ['卷3', undefined],
  ];
  expect(await volumes()).toEqual(expected);
  await rescanProjectDomain(project.id);
  expect(await volumes()).toEqual(expected.toSpliced(2, 0, ['卷2', undefined]));
});

test('a document that cannot be read costs nobody a row', async () => {
  await refreshProjectDomain(project.id);
  const before = await read();
  const index = join(project.folderPath, '人物库', '角色库.md');
  // Too large to be read in one piece; it takes no room on the disk.
  await truncate(index, 2 ** 32);
  await writeDocuments(project.folderPath, { '人物库/新人.md': '# 新人' });
  await rescanProjectDomain(project.id);
  expect((await read())?.archive.characters).toEqual(before?.archive.characters);
  await rm(index);
  await rescanProjectDomain(project.id);
  expect((await read())?.archive.characters?.roles?.map(({ name }) => name)).toEqual([
    '卡恩',
    '新人',
  ]);
});

test('an archive file that cannot be read is never replaced, a damaged one is kept aside', async () => {
  const file = domainFilePath(project.id);
  await mkdir(file, { recursive: true });
  await refreshProjectDomain(project.id);
  expect(await update({ profile: { name: '甲' } })).toMatchObject({ updated: false });
  expect(await readdir(file)).toEqual([]);
  await rm(file, { recursive: true });

  await writeFile(file, '{"schemaVersion":1,"archive":{"profile"');
  expect(await read()).toBeNull();
  await refreshProjectDomain(project.id);
  expect((await read())?.archive.profile?.name).toBe('雾渡长河');
  const kept = (await readdir(dirname(file))).filter((name) => name.includes('damaged'));
  expect(kept).toHaveLength(1);
});

test('whatever else the file holds is read with care', async () => {
  const todos = ['a', 'b', '', 'c', 'd', 'e'].map((label) => ({ label, targetPage: 'x' }));
  const stored = { schemaVersion: 1, template: 3, stale: 'true', archive: {}, binding: {}, todos };
  await mkdir(dirname(domainFilePath(project.id)), { recursive: true });
  await writeFile(domainFilePath(project.id), JSON.stringify({ ...stored, cover: ' a.png ' }));
  expect(await readProjectDomain(project.id)).toEqual({
    stale: false,
    domain: {
      schemaVersion: 1,
      template: 'novel',
      updatedAt: '',
      stale: false,
      archive: {},
      binding: { pages: {} },
      todos: ['a', 'b', 'c', 'd'].map((label) => ({ label })),
      cover: 'a.png',
    },
  });
});

import { expect, test } from 'vitest';
import { applyProjectSiteEdits, resolveProjectSitePath } from './archivePaths';
import { projectSiteSitemapText } from './sitemap';

const domain = {
  archive: {
    characters: {
      roles: [
        { name: '周浔', title: '猎人', relations: [{ target: '洛恩' }] },
        { name: '0', arc: '零号' },
        { name: '洛恩' },
      ],
    },
    manuscript: { chapterIndex: [{ number: 3 }, { number: 1 }, { number: 2 }] },
  },
  view: { overview: 1, plot: 2 },
  todos: [{ label: 'a' }, { label: 'b' }, { label: 'c' }],
};

const ROLES = '/archive/characters/roles';

test.each([
  [`${ROLES}[周浔]/title`, '猎人'],
  [`//archive/characters${ROLES.slice(19)}[周浔]relations[洛恩]/target`, '洛恩'],
  [`${ROLES}[0]/arc`, '零号'],
  [`${ROLES}[2]/name`, '洛恩'],
  [`${ROLES}[9]`, undefined],
  ['/archive/manuscript/chapterIndex[1]/number', 1],
  ['/archive/manuscript/chapterIndex[0]/number', 3],
  ['/constructor/name', undefined],
  ['/todos/length', undefined],
  ['/', domain],
])('%s leads to %j', (path, value) => {
  expect(resolveProjectSitePath(domain, path)).toEqual(value);
});

const edit = (...edits: unknown[]) => {
  const before = structuredClone(domain);
  const { domain: edited, errors } = applyProjectSiteEdits(domain, edits);
  expect(domain).toEqual(before);
  return {
    edited,
    errors: errors.map(({ error }) => error),
    at: (path: string) => resolveProjectSitePath(edited, path),
  };
};

test.each([
  [
    'a row keeps its other members',
    { path: `${ROLES}[周浔]`, value: { arc: '成长' } },
    `${ROLES}[周浔]`,
    { name: '周浔', title: '猎人', relations: [{ target: '洛恩' }], arc: '成长' },
  ],
  [
    'a new row is named by its path',
    { path: `${ROLES}[卡恩]`, fields: { arc: '赎罪' } },
    `${ROLES}[3]`,
    { name: '卡恩', arc: '赎罪' },
  ],
  [
    'a missing row on the way is made',
    { path: `${ROLES}[卡恩]/arc`, value: '赎罪' },
    `${ROLES}[3]`,
    { name: '卡恩', arc: '赎罪' },
  ],
  [
    'the list decides what names a row',
    { path: '/archive/settings/map/factions[n]', value: { label: '北境' } },
    '/archive/settings/map/factions',
    [{ key: 'n', label: '北境' }],
  ],
  [
    'an act has no name but its id',
    { path: '/archive/plot/volumes[vol1]/acts[vol1-act1]/note', value: '出事' },
    '/archive/plot/volumes[vol1]/acts',
    [{ id: 'vol1-act1', note: '出事' }],
  ],
  [
    'a row may bring its own name',
    { path: `${ROLES}[x]`, value: { name: '卡恩' } },
    `${ROLES}[3]`,
    { name: '卡恩' },
  ],
  [
    'what is appended under a known name goes into its row',
    { path: ROLES, op: 'append', value: { name: '周浔', arc: '成长' } },
    ROLES,
    [
      { name: '周浔', title: '猎人', relations: [{ target: '洛恩' }], arc: '成长' },
      ...domain.archive.characters.roles.slice(1),
    ],
  ],
  [
    'a list goes in row by row, and who is not named stays',
    { path: ROLES, op: 'merge', value: [{ name: '洛恩', arc: '过河' }, { name: '卡恩' }] },
    ROLES,
    [
      ...domain.archive.characters.roles.slice(0, 2),
      { name: '洛恩', arc: '过河' },
      { name: '卡恩' },
    ],
  ],
  [
    'a page keeps whom and what its new value does not name',
    { path: '/archive/characters', value: { roles: [{ name: '卡恩' }], factions: [] } },
    ROLES,
    [...domain.archive.characters.roles, { name: '卡恩' }],
  ],
  [
    'a list can be appended as well',
    { path: `${ROLES}[周浔]/relations`, op: 'append', value: [{ target: '卡恩' }] },
    `${ROLES}[周浔]/relations`,
    [{ target: '洛恩' }, { target: '卡恩' }],
  ],
  [
    'what is merged into a row takes nothing out of its lists',
    {
      path: `${ROLES}[周浔]`,
      op: 'merge',
      value: { relations: [{ target: '卡恩' }, { target: '洛恩', type: '友' }] },
    },
    `${ROLES}[周浔]/relations`,
    [{ target: '洛恩', type: '友' }, { target: '卡恩' }],
  ],
  [
    'rows without a name take the place of those that are there',
    {
      path: `${ROLES}[周浔]`,
      op: 'merge',
      value: { relations: [{ type: '友' }] },
    },
    `${ROLES}[周浔]/relations`,
    [{ type: '友' }],
  ],
  [
    'what is set in a row is so from now on',
    { path: `${ROLES}[周浔]`, value: { relations: [{ target: '卡恩' }] } },
    `${ROLES}[周浔]/relations`,
    [{ target: '卡恩' }],
  ],
  [
    'a line of another volume may bear the same name',
    {
      path: '/archive/plot/lines',
      value: [{ volumeId: 'vol1', name: '还债' }],
    },
    '/archive/plot/lines',
    [{ volumeId: 'vol1', name: '还债' }],
  ],
  ['append makes a list of what is none', { path: '/view', op: 'append', value: 1 }, '/view', [1]],
  [
    'merge goes one level deep',
    { path: '/view', op: 'merge', value: { plot: 3 } },
    '/view',
    { overview: 1, plot: 3 },
  ],
  ['a member can go', { path: '/view/plot', op: 'delete' }, '/view', { overview: 1 }],
])('%s', (_what, given, path, value) => {
  const { errors, at } = edit(given);
  expect(errors).toEqual([]);
  expect(at(path)).toEqual(value);
});

test('foreshadowing stays on a plot line that gets another name', () => {
  const { errors, at } = edit(
    { path: '/archive/plot/lines', op: 'append', value: { id: 'l1', name: '母亲的话' } },
    {
      path: '/archive/plot/foreshadows',
      op: 'append',
      value: [
        { title: '撕掉的一页', line: '母亲的话' },
        { title: '红绳', line: '别的线' },
      ],
    },
    { path: '/archive/plot/lines[母亲的话]', op: 'merge', value: { name: '父亲的话' } },
  );
  expect(errors).toEqual([]);
  expect(at('/archive/plot/foreshadows')).toEqual([
    { title: '撕掉的一页', line: '父亲的话' },
    { title: '红绳', line: '别的线' },
  ]);
});

test('positions are those from before the first edit', () => {
  const { errors, at } = edit(
    { path: '/todos[0]', op: 'delete' },
    { path: '/todos[1]', op: 'delete' },
    { path: '/todos[2]/note', value: '留下' },
  );
  expect(errors).toEqual([]);
  expect(at('/todos')).toEqual([{ label: 'c', note: '留下' }]);
});

test.each([
  [{ path: 'todos' }, 'path 必须是以 / 开头的路径，且不超过 512 字符'],
  [{ path: `/${'a'.repeat(512)}` }, 'path 必须是以 / 开头的路径，且不超过 512 字符'],
  [{ path: '/[a]' }, '路径格式不对：/[a]'],
  [{ path: '/todos[a' }, '方括号没有闭合：/todos[a'],
  [{ path: '/view', op: 'replace' }, 'op 只能是 set／merge／append／delete：replace'],
  [{ path: '/view' }, 'set／merge／append 需要 value'],
  [{ path: '/', value: 1 }, 'path 不能为空'],
  [{ path: '/todos/a/b', value: 1 }, '路径中的 a 不是对象'],
  [{ path: '/view[a]/b', value: 1 }, '路径中的 a 不是数组'],
  [{ path: '/todos/a', value: 1 }, '路径末段 a 不是对象'],
  [{ path: '/view[a]', value: 1 }, '路径末段 a 不是数组'],
  [{ path: '/todos[x]', op: 'delete' }, '要删除的行不存在：x'],
  [{ path: '/todos[x]/note', op: 'delete' }, '要删除的行不存在：x'],
  [{ path: '/view/x', op: 'delete' }, '要删除的字段不存在：x'],
  [{ path: '/todos[a]', op: 'append', value: 1 }, 'append 只能用在数组字段上，不能用在行选择器上'],
  [{ path: '/__proto__/polluted', value: 1 }, '路径格式不对：/__proto__/polluted'],
  ['text', '每条编辑需要 path 字符串'],
])('%j is refused, and the edits around it still count', (wrong, error) => {
  const { errors, at } = edit({ path: '/cover', value: 'a' }, wrong, {
    path: '/cover',
    value: 'b',
  });
  expect(errors).toEqual([error]);
  expect(at('/cover')).toBe('b');
  expect(({} as Record<string, unknown>).polluted).toBeUndefined();
});

test('the sitemap shows paths and what is filled, and alike chapters in one line', () => {
  const chapters = [1, 2, 3, 5].map((number) => ({ number, title: number === 5 ? '' : '章' }));
  const relations = Array.from({ length: 13 }, (_, index) => ({ target: `甲${index}` }));
  const text = projectSiteSitemapText({
    archive: {
      profile: { genre: '玄幻' },
      characters: { roles: [{ name: '洛[恩]', relations }] },
      manuscript: { chapterIndex: chapters },
    },
    cover: 'a.png',
  });
  const lines = text.split('\n');
  const after = (start: string) =>
    lines.slice(lines.findIndex((line) => line.startsWith(start)) + 1);
  expect(lines.slice(0, 2)).toEqual([
    '## 项目总控 sitemap（宿主生成，只读；行内没有值，需要时用 read 按 path 取）',
    '### 概览',
  ]);
  expect(after('- profile')[0]).toBe('  /archive/profile  已填 genre；缺 name');
  expect(after('- todos')[0]).toBe('  （空）');
  expect(after('- cover')[0]).toBe('  /cover  已填 cover');
  const [role, child] = after('- roles');
  expect(role).toBe(`  ${ROLES}[洛[恩）]  已填 name,relations；缺 kind,status`);
  expect(child).toMatch(/^ {4}relations 13 条：\S+\/relations\[甲0\] .*\[甲11\] …$/);
  expect(after('- chapterIndex').slice(0, 2)).toEqual([
    '  /archive/manuscript/chapterIndex[1] … [3]  已填 number,title',
    '  /archive/manuscript/chapterIndex[5]  已填 number',
  ]);
});

test('volumes and acts stand with their titles, since their ids keep the numbers that they first had', () => {
  const acts = [
    { id: 'vol1-act3', title: '幕1 出港' },
    { id: 'vol1-act1', title: '幕2 进港' },
  ];
  const volumes = [
    { id: 'vol2', title: '卷一' },
    { id: 'vol1', title: '卷二', acts },
  ];
  const text = projectSiteSitemapText({ archive: { plot: { volumes } } });
  const list = '/archive/plot/volumes';
  expect(text).toContain(`
  ${list}[vol2]  卷一  已填 id,title
  ${list}[vol1]  卷二  已填 id,title,acts
    acts 2 条：${list}[vol1]/acts[vol1-act3]  幕1 出港 [vol1-act1]  幕2 进港
`);
});

test('what has a name of its own is called by it, since positions move', () => {
  const foreshadows = [{ title: '渡船' }, { title: '红灯' }, { title: '红灯' }, { title: '0' }];
  const lines = projectSiteSitemapText({ archive: { plot: { foreshadows } } }).split('\n');
  const list = '/archive/plot/foreshadows';
  expect(lines.flatMap((line) => line.split('  ').filter((part) => part.startsWith(list)))).toEqual(
    ['渡船', '红灯', '2', '0'].map((selector) => `${list}[${selector}]`),
  );
});

test('chapters that share a number are called by their volume, others without one by their title', () => {
  const chapterIndex = [
    { id: '卷一/1', number: 1, title: '甲' },
    { id: '卷一/2', number: 2, title: '乙' },
    { id: '卷二/1', number: 1, title: '丙' },
    { number: 0, title: '后记' },
    { number: 0, title: '番外' },
  ];
  const archive = { archive: { manuscript: { chapterIndex } } };
  const list = '/archive/manuscript/chapterIndex';
  const lines = projectSiteSitemapText(archive).split('\n');
  expect(lines.filter((line) => line.startsWith(`  ${list}[`))).toEqual([
    `  ${list}[卷一/1] … [卷一/2]  已填 number,title`,
    `  ${list}[卷二/1]  已填 number,title`,
    `  ${list}[后记] … [番外]（共 2 行，名称用 read 取）  已填 number,title`,
  ]);
  const titleAt = (selector: string) =>
    resolveProjectSitePath(archive, `${list}[${selector}]/title`);
  expect(['卷二/1', '2', '后记'].map(titleAt)).toEqual(['丙', '乙', '后记']);
  expect(() => titleAt('1')).toThrow('编号 1 不止一行，请用 sitemap 里的 path');
});

test('a volume with brackets in its name is called as the sitemap writes it', () => {
  const chapterIndex = [1, 2, 3].map((number) => ({ id: `卷二 [修订稿]/${number}`, number }));
  const archive = { archive: { manuscript: { chapterIndex } } };
  const list = '/archive/manuscript/chapterIndex';
  expect(projectSiteSitemapText(archive)).toContain(
    `${list}[卷二 [修订稿）/1] … [卷二 [修订稿）/3]  已填`,
  );
  const done = { path: `${list}[卷二 [修订稿）/2]`, op: 'merge', value: { status: 'done' } };
  const { domain: edited } = applyProjectSiteEdits(archive, [done]);
  expect(resolveProjectSitePath(edited, list)).toEqual(
    chapterIndex.map((row) => (row.number === 2 ? { ...row, status: 'done' } : row)),
  );
});

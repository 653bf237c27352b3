import { randomUUID } from 'node:crypto';
import { mkdir, readdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import sharp from 'sharp';
import { beforeAll, expect, test } from 'vitest';
import { dramaDocuments, novelDocuments, writeDocuments } from '../../../e2e/sampleWorks';
import type { ProjectRecord } from '../../../shared/records/project';
import { refreshProjectDomain, rescanProjectDomain } from '../../projects/archive/archive';
import { readProjectDomain } from '../../projects/archive/archiveFile';
import { buildArchiveAuditHint, formatArchiveAuditHint } from '../../projects/archive/auditHint';
import { createProject } from '../../projects/newProject';
import { readProjectSiteInboxPayload, siteInboxFolder } from './siteInbox';
import { applyPendingProjectSiteUpdate, readProjectSite, updateProjectSite } from './siteTools';

let project: ProjectRecord;
beforeAll(async () => {
  project = await createProject({ name: '雾渡长河' });
  await writeDocuments(project.folderPath, novelDocuments(2));
  await refreshProjectDomain(project.id);
});

const ROLES = '/archive/characters/roles';
const edits = (...list: unknown[]) => ({ edits: list });
const drop = (name: string) => edits({ path: `${ROLES}[${name}]`, op: 'delete' });
const nameList = async () =>
  (await readProjectDomain(project.id)).domain?.archive.characters?.roles?.map(({ name }) => name);

test('what the tool accepts applies at the end of the round, all calls together', async () => {
  const runId = randomUUID();
  const call = (args: Record<string, unknown>) => updateProjectSite(project.id, runId, args);
  const calls = [
    drop('薇拉'),
    { todos: [{ label: 'a' }] },
    { todos: [{ label: 'b' }] },
    drop('卡恩'),
  ];
  expect(await Promise.all(calls.map(call))).toHaveLength(4);
  await expect(call(drop('薇拉'))).rejects.toThrow(
    `INVALID_PROJECT_SITE_EDIT：${ROLES}[薇拉]：要删除的行不存在：薇拉。按 sitemap 里的 path 修正后重试。`,
  );
  await expect(call(edits({}))).rejects.toThrow('INVALID_PROJECT_SITE_EDIT：(空)：');
  await expect(call(edits(...Array(201).fill({})))).rejects.toThrow('一次最多 200 条编辑');
  expect(await nameList()).toHaveLength(4);

  expect(await applyPendingProjectSiteUpdate(project.id, runId, '好了。')).toBe('好了。');
  expect(await nameList()).toEqual(['洛恩', '陆崇山']);
  expect((await readProjectDomain(project.id)).domain?.todos).toEqual([{ label: 'b' }]);
  expect(await readdir(siteInboxFolder(runId))).toEqual([]);
});

test('a cover that the window could not show is refused', async () => {
  const runId = randomUUID();
  const call = (args: Record<string, unknown>) => updateProjectSite(project.id, runId, args);
  await writeDocuments(project.folderPath, { '成品/封面.svg': '<svg/>', '成品/文字.png': '图' });
  const picture = sharp({ create: { width: 3, height: 4, channels: 3, background: 'red' } });
  await picture.png().toFile(join(project.folderPath, '成品/封面.png'));
  for (const [cover, reason] of [
    ['成品/封面.svg', 'cover：项目里没有这个图片文件'],
    ['成品/没有.png', 'cover：项目里没有这个图片文件'],
    ['成品/文字.png', 'cover：仅支持 JPEG、PNG、GIF 和 WebP 图片'],
  ] as const) {
    await expect(call({ cover })).rejects.toThrow(reason);
    await expect(call(edits({ path: '/cover', value: cover }))).rejects.toThrow(reason);
  }
  await call({ cover: '成品/封面.png' });
  await applyPendingProjectSiteUpdate(project.id, runId, '');
  expect((await readProjectDomain(project.id)).domain?.cover).toBe('成品/封面.png');
});

test('of a short drama, whoever stands in a document is deleted there', async () => {
  const { id, folderPath } = await createProject({ name: '夜班电梯', scene: 'short-drama' });
  await writeDocuments(folderPath, dramaDocuments);
  await rescanProjectDomain(id);
  const runId = randomUUID();
  const call = (args: Record<string, unknown>) => updateProjectSite(id, runId, args);
  await call(edits({ path: ROLES, op: 'append', value: { name: '老赵' } }));
  await call(drop('老赵'));
  const file = Object.keys(dramaDocuments).find((path) => path.includes('人物')) ?? '';
  await expect(call(drop('周浔'))).rejects.toThrow(`${ROLES}[周浔]：这一行写在「${file}」里`);
  const rule = { path: '/archive/settings/rules[一句话]', op: 'delete' };
  await expect(call(edits(rule))).rejects.toThrow('请改这份文档');
  await call(edits({ path: `${ROLES}[周浔]/name`, value: '周寻' }));
  // The agent has changed the document first.
  await writeDocuments(folderPath, { [file]: '# 人物\n## 林晚\n归类：主角\n' });
  await call(drop('周寻'));
});

test('a list drops nobody by itself, and what has no effect is said', async () => {
  const { id, folderPath } = await createProject({ name: '过河' });
  await writeDocuments(folderPath, novelDocuments(1));
  await refreshProjectDomain(id);
  const runId = randomUUID();
  const call = (args: Record<string, unknown>) => updateProjectSite(id, runId, args);
  const people = (...names: string[]) => ({
    characters: { roles: names.map((name) => ({ name })) },
  });

  await expect(call(people('洛恩', '新郎中'))).rejects.toThrow(
    `${ROLES}：整份列表漏掉了已有的 卡恩、薇拉、陆崇山：`,
  );
  const rename = { path: `${ROLES}[薇拉]/name`, value: '洛恩' };
  await expect(call(edits(rename))).rejects.toThrow(`${ROLES}：name 重复：洛恩`);
  const stray = edits({ path: '/characters/roles[薇拉]/arc', value: '找到渡口' });
  await expect(call(stray)).rejects.toThrow('/characters/roles[薇拉]/arc：总档里没有这个位置');
  const misplaced = { archive: { profile: { name: '过河' } }, todos: [{ note: '没有名称' }] };
  expect((await call(misplaced)).message).toContain('这些部分没有生效：todos、profile。');
  const camps = (...keys: string[]) =>
    edits({ path: '/archive/characters', value: { factions: keys.map((key) => ({ key })) } });
  expect((await call(camps('船帮', '灯会'))).message).not.toContain('保留');
  expect((await call(camps('守桥人'))).message).toContain('/factions 里没提到的行仍然保留');
  await call(drop('卡恩'));
  await call({ ...people('陆崇山', '洛恩', '新郎中'), ...drop('薇拉') });
  const volumes = (...ids: string[]) => ({ plot: { volumes: ids.map((id) => ({ id })) } });
  await expect(call(volumes('vol2', 'vol1'))).rejects.toThrow('把 title 一起改');
  const title = (id: string, value: string) => ({
    path: `/archive/plot/volumes[${id}]/title`,
    value,
  });
  await call({ edits: [title('vol1', '卷二'), title('vol2', '卷一')] });
  const line = (summary: string) => ({
    plot: { lines: [{ volumeId: 'vol1', name: '债', summary }] },
  });
  expect((await call(line('父亲的债'))).message).not.toContain('没有生效');
  const again = {
    ...line('儿子的债'),
    manuscript: { chapterIndex: [{ number: 1, status: 'done' }] },
  };
  expect((await call(again)).message).toContain('这些部分没有生效：plot.lines。');

  await applyPendingProjectSiteUpdate(id, runId, '');
  const { archive } = (await readProjectDomain(id)).domain ?? {};
  expect(archive?.characters?.roles).toMatchObject([
    { name: '陆崇山', kind: 'villain' },
    { name: '洛恩', kind: 'lead' },
    { name: '新郎中' },
  ]);
  expect(archive?.plot?.lines).toMatchObject([{ name: '债', summary: '父亲的债' }]);
  expect(archive?.manuscript?.chapterIndex).toMatchObject([{ number: 1, status: 'done' }]);
});

test('a part of a rule may be left out of a list and deleted as well', async () => {
  const { id, folderPath } = await createProject({ name: '雾港' });
  await writeDocuments(folderPath, { '设定/雾港.md': '# 雾港\n## 风俗\n- 开灯节：点灯\n' });
  await refreshProjectDomain(id);
  const runId = randomUUID();
  const drop = (part: string) =>
    edits({ path: `/archive/settings/rules[雾港]/subrules[${part}]`, op: 'delete' });
  const rules = [{ title: '雾港', subrules: [{ title: '开灯节' }] }];
  const report = (part: string) =>
    updateProjectSite(id, runId, { settings: { rules }, ...drop(part) });
  await expect(report('风格')).rejects.toThrow('要删除的行不存在：风格');
  await report('风俗');
  await applyPendingProjectSiteUpdate(id, runId, '');
  const { settings } = (await readProjectDomain(id)).domain?.archive ?? {};
  expect(settings?.rules).toMatchObject(rules);
});

test('a chapter that was just written counts before the round ends', async () => {
  const { id, folderPath } = await createProject({ name: '分卷' });
  await writeDocuments(folderPath, { '正文/卷一/第1章.md': '一' });
  await refreshProjectDomain(id);
  await writeDocuments(folderPath, { '正文/卷二/第1章.md': '二' });
  const runId = randomUUID();
  const titled = (chapter: string) =>
    updateProjectSite(id, runId, {
      edits: [{ path: `/archive/manuscript/chapterIndex[${chapter}]/title`, value: '渡口' }],
    });
  await expect(titled('1')).rejects.toThrow('编号 1 不止一行');
  expect(await readProjectSite(id, { mode: 'sitemap' })).toContain('chapterIndex[卷二/1]');
  await titled('卷二/1');
  await applyPendingProjectSiteUpdate(id, runId, '');
  const { archive } = (await readProjectDomain(id)).domain ?? {};
  expect(archive?.manuscript?.chapterIndex?.map(({ title }) => title)).toEqual(['', '渡口']);
});

test('what was dropped meanwhile takes nothing else of a report with it', async () => {
  const { id, folderPath } = await createProject({ name: '同时' });
  await writeDocuments(folderPath, novelDocuments(1));
  await refreshProjectDomain(id);
  const runId = randomUUID();
  const arc = { path: `${ROLES}[薇拉]/arc`, value: '找到渡口' };
  await updateProjectSite(id, runId, edits({ path: `${ROLES}[卡恩]`, op: 'delete' }, arc));
  await rm(join(folderPath, '人物库/卡恩.md'));
  await rescanProjectDomain(id);
  await applyPendingProjectSiteUpdate(id, runId, '');
  const { archive } = (await readProjectDomain(id)).domain ?? {};
  expect(archive?.characters?.roles?.find(({ name }) => name === '薇拉')?.arc).toBe('找到渡口');
});

test('the agent reads the archive whole, by path and as a map', async () => {
  const read = (args: Record<string, unknown>) => readProjectSite(project.id, args);
  const { told, ...domain } = (await readProjectDomain(project.id)).domain ?? {};
  expect([await read({}), told]).toEqual([domain, expect.anything()]);
  expect(await read({ path: `${ROLES}[洛恩]/kind` })).toBe('lead');
  expect(await read({ mode: 'sitemap' })).toContain(`  ${ROLES}[洛恩]  已填 `);
  await expect(read({ path: '/nothing' })).rejects.toThrow('路径不存在；请用 sitemap 里的 path。');
});

test('an inbox is emptied whatever it holds', async () => {
  const fill = async (runId: string, inbox: unknown) => {
    await mkdir(siteInboxFolder(runId), { recursive: true });
    await writeFile(join(siteInboxFolder(runId), `${runId}.json`), JSON.stringify(inbox));
    const payload = await readProjectSiteInboxPayload(siteInboxFolder(runId), runId);
    return [payload, (await readdir(siteInboxFolder(runId))).length];
  };
  expect(await fill(randomUUID(), { payloads: [[], 1] })).toEqual([[], 0]);
  expect(await fill(randomUUID(), { payload: { cover: 'a' } })).toEqual([[{ cover: 'a' }], 0]);
  expect(await fill('run-1', { payload: { cover: 'a' } })).toEqual([[], 1]);
});

test('a run is reminded of people whom the archive lacks or takes for others', async () => {
  const people = [
    { name: '林晚', kind: 'lead' as const },
    { name: '陆崇山' },
    { name: '卡恩', kind: 'villain' as const },
    { name: '洛恩', kind: 'lead' as const },
    { name: '老赵' },
  ].map((person) => ({ ...person, source: { file: '人物.md', heading: person.name } }));
  const roles = [
    { name: '卡恩', kind: 'support' as const },
    { name: '洛恩' },
    { name: 'x', title: '老赵' },
  ];
  expect(formatArchiveAuditHint(people, { archive: { characters: { roles } } })).toBe(
    '档案对账（宿主自动生成）：档案缺少：林晚（主角）、陆崇山；归类不符：卡恩 应为反派，档案写成配角、洛恩 应为主角，档案写成构思。本轮结束前请核对 characters.roles，按人物文档补齐缺失人物并修正归类；没有变化则保持现状。',
  );
  await writeDocuments(project.folderPath, {
    '人物库/新人.md': '# 新人',
    '人物库/旧人.txt': '',
    '正文/人物对话.md': '# 路人',
    '旧版设定/人物表.md': '# 人物表\n## 弃用的人',
  });
  const hintFor = async ({ id }: ProjectRecord) =>
    buildArchiveAuditHint((await readProjectDomain(id)).domain, project.folderPath);
  expect(await hintFor(project)).toMatch(/档案缺少：卡恩、新人、薇拉。本轮/);
  const other = await createProject({ name: '新书' });
  expect(await hintFor(other)).toBe('');
});

test('a run is not told what somebody is of whom two documents tell otherwise', async () => {
  const { id, folderPath } = await createProject({ name: '归灯' });
  await writeDocuments(folderPath, {
    '人物库/第一部.md': '# 人物\n## 主角：沈砚\n## 反派：卡恩',
    '人物库/第二部.md': '# 人物\n## 配角：沈砚',
  });
  await refreshProjectDomain(id);
  const runId = randomUUID();
  const kind = (name: string) => ({ path: `${ROLES}[${name}]/kind`, value: 'support' });
  await updateProjectSite(id, runId, edits(kind('沈砚'), kind('卡恩')));
  await applyPendingProjectSiteUpdate(id, runId, '好了。');
  const hint = await buildArchiveAuditHint((await readProjectDomain(id)).domain, folderPath);
  expect(hint).toContain('：归类不符：卡恩 应为反派，档案写成配角。');
});

test('of a short drama nobody is missed whom the archive has', async () => {
  const { id, folderPath } = await createProject({ name: '协议', scene: 'short-drama' });
  await writeDocuments(folderPath, {
    '03-人物卡.md': '# 人物卡\n### C01 沈知意（女主）\n身份：律师',
    '05-剧本/EP008 神秘人物.md': '## 场一 医院 夜',
    '08-交付/人物小传合集.md': '# 人物小传\n## C01 沈知意\n身份：律师',
  });
  await rescanProjectDomain(id);
  const hint = async () => buildArchiveAuditHint((await readProjectDomain(id)).domain, folderPath);
  expect(await hint()).toBe('');
  await writeDocuments(folderPath, { '03-人物卡-2.md': '# 人物卡\n### C02 顾霆（男主）' });
  expect(await hint()).toContain('档案缺少：顾霆（主角）。');
});

test.each([
  ['with the outline of the work', true],
  ['after it', false],
])('the first volume is vol1 to an agent that writes it %s', async (_, isAtOnce) => {
  const project = await createProject({ name: '原地搬家' });
  await writeDocuments(project.folderPath, { '剧情库/总纲.md': '# 总纲\n两卷。\n' });
  if (!isAtOnce) await refreshProjectDomain(project.id);
  await writeDocuments(project.folderPath, { '剧情库/卷1-卷纲.md': '# 卷1 · 卷纲\n搬。\n' });
  expect(await readProjectSite(project.id, { path: '/archive/plot/volumes[vol1]' })).toMatchObject({
    title: '卷1',
  });
  const runId = randomUUID();
  const volumes = [{ id: 'vol1', title: '卷1', goal: '找到父亲' }];
  const edit = { path: '/archive/plot/volumes[vol1]', op: 'merge', value: volumes[0] };
  await updateProjectSite(project.id, runId, isAtOnce ? { plot: { volumes } } : edits(edit));
  await applyPendingProjectSiteUpdate(project.id, runId, '好了。');
  for (const look of [refreshProjectDomain, rescanProjectDomain]) {
    await look(project.id);
    const { plot } = (await readProjectDomain(project.id)).domain?.archive ?? {};
    const told = plot?.volumes?.map(({ title, goal, docs }) => [title, goal, docs?.[0]?.source]);
    expect(told).toEqual([
      ['总纲', undefined, { file: '剧情库/总纲.md', heading: '总纲' }],
      ['卷1', '找到父亲', { file: '剧情库/卷1-卷纲.md', heading: '卷1 · 卷纲' }],
    ]);
  }
});

test.each([['正文'], ['正文/第一卷 雾港']])(
  '第二章 in %s is chapter 2 to the agent',
  async (folder) => {
    const { id, folderPath } = await createProject({ name: '渡海' });
    await writeDocuments(folderPath, {
      [`${folder}/第一章 夜渡.md`]: '一',
      [`${folder}/第二章 门里.md`]: '二',
    });
    await refreshProjectDomain(id);
    const chapter = { number: 2, title: '门里', status: 'writing' };
    const path = '/archive/manuscript/chapter';
    for (const call of [
      { manuscript: { chapter, chapterIndex: [{ number: 1, title: '夜渡', status: 'done' }] } },
      {
        edits: [
          { path, op: 'merge', value: { ...chapter, pending: [{ label: '对白', count: 1 }] } },
        ],
      },
    ]) {
      const runId = randomUUID();
      expect((await updateProjectSite(id, runId, call)).message).not.toContain('没有生效');
      await applyPendingProjectSiteUpdate(id, runId, '');
    }
    const { manuscript } = (await readProjectDomain(id)).domain?.archive ?? {};
    expect(manuscript?.chapter).toMatchObject({ status: 'writing', pending: [{ count: 1 }] });
    expect(manuscript?.chapterIndex).toMatchObject([{ title: '第一章 夜渡', status: 'done' }, {}]);
  },
);

test('of an outline in one file, the volumes keep their part when its head is dropped', async () => {
  const { id, folderPath } = await createProject({ name: '渡海' });
  await writeDocuments(folderPath, {
    '大纲.md': '# 大纲\n一句话。\n## 第一卷 雾港\n离开。\n## 第二卷 盐路\n得图。\n',
  });
  await refreshProjectDomain(id);
  const runId = randomUUID();
  await updateProjectSite(id, runId, edits({ path: '/archive/plot/volumes[vol1]', op: 'delete' }));
  await applyPendingProjectSiteUpdate(id, runId, '');
  await refreshProjectDomain(id);
  const { plot } = (await readProjectDomain(id)).domain?.archive ?? {};
  expect(plot?.volumes?.map(({ docs }) => docs?.length)).toEqual([1, 1]);
});

test('a run that began before others got new names still speaks of the same people and rules', async () => {
  const { id, folderPath } = await createProject({ name: '盐河' });
  const write = (porter: string, rule: string) =>
    writeDocuments(folderPath, {
      '人物库/索引.md': `# 角色库\n## 沈渡\n身份：船夫\n## ${porter}\n身份：挑夫\n## 老灯头\n身份：看灯人\n`,
      '设计库/规矩.md': `# 规矩\n没有盐引，运盐是死罪。\n`.replaceAll('规矩', rule),
    });
  await write('顾三', '规矩');
  await refreshProjectDomain(id);
  const runId = randomUUID();
  const call = (...list: unknown[]) => updateProjectSite(id, runId, edits(...list));
  await call({ path: `${ROLES}[顾三]`, op: 'merge', value: { arc: '死在码头' } });

  // Another conversation renames them, and ends first.
  await write('顾大石', '盐律');
  await refreshProjectDomain(id);
  await call(
    { path: `${ROLES}[顾三]`, op: 'merge', value: { name: '顾大石', kind: 'support' } },
    { path: `${ROLES}[沈渡]`, op: 'merge', value: { relations: [{ target: '顾三' }] } },
    { path: '/archive/characters/factions[码头]/members', value: ['顾三'] },
    { path: '/archive/settings/rules[规矩]/detail', value: '一引四百斤。' },
    { path: `${ROLES}[老灯头]`, op: 'delete' },
  );
  await applyPendingProjectSiteUpdate(id, runId, '');
  const { characters, settings } = (await readProjectDomain(id)).domain?.archive ?? {};
  expect(characters?.roles).toMatchObject([
    { name: '沈渡', relations: [{ target: '顾大石' }] },
    { name: '顾大石', arc: '死在码头', kind: 'support' },
  ]);
  expect(characters?.roles).toHaveLength(2);
  expect(characters?.factions).toMatchObject([{ members: ['顾大石'] }]);
  expect(settings?.rules).toMatchObject([{ title: '盐律', detail: '一引四百斤。' }]);

  // The name is free again for somebody who is given it.
  const later = randomUUID();
  const porter = { name: '顾三', kind: 'idea', status: 'idea' };
  await updateProjectSite(id, later, edits({ path: ROLES, op: 'append', value: porter }));
  await applyPendingProjectSiteUpdate(id, later, '');
  const names = (await readProjectDomain(id)).domain?.archive.characters?.roles;
  expect(names?.map(({ name }) => name)).toEqual(['沈渡', '顾大石', '顾三']);
});

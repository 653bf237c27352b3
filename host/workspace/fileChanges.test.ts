import { createHash } from 'node:crypto';
import { mkdir, readdir, readFile, rename, rm, rmdir, symlink, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import type { ProjectFileChange } from '../../shared/records/file';
import type { ProjectRecord } from '../../shared/records/project';
import { createProject } from '../projects/newProject';
import { diffText, previousContentFromDiff } from './diffText';
import { copyExternalFiles } from './externalFiles';
import { detectProjectFileChanges, followProjectFiles } from './fileChanges';
import { deleteProjectFile, writeProjectFile } from './projectFiles';
import { searchProjectFiles } from './projectSearch';
import {
  applyProjectFileChanges,
  listRevertedChanges,
  revertProjectFileChanges,
} from './revertChanges';
import { beginRootRunWindow, endRootRunWindow } from './runWindows';
import { snapshotProjectFiles } from './snapshots';
import { listUnseenTexts } from './unseenTexts';
import { changeSteps } from './whoWrote';

type Files = Record<string, string | Buffer | null>;

let project: ProjectRecord;
const at = (path: string) => join(project.folderPath, path);
const read = (path: string) => readFile(at(path), 'utf8');

/** Writes files; null deletes one. */
async function lay(files: Files): Promise<void> {
  for (const [path, content] of Object.entries(files)) {
    await mkdir(dirname(at(path)), { recursive: true });
    await (content === null ? rm(at(path)) : writeFile(at(path), content));
  }
}

async function changesOf(before: Files, run: Files): Promise<ProjectFileChange[]> {
  await lay(before);
  const snapshot = await snapshotProjectFiles(project);
  await lay(run);
  return detectProjectFileChanges(project, snapshot);
}

async function revertedPaths(changes: readonly ProjectFileChange[]): Promise<string[]> {
  const ids = await listRevertedChanges(project.id, changes);
  return changes.filter(({ id }) => ids.includes(id)).map(({ path }) => path);
}

beforeEach(async () => {
  project = await createProject({ name: '雾渡' });
});

test('of a half undone reply both halves are known by their files', async () => {
  const changes = await changesOf(
    { '改.md': '一', '删.md': '二', '我.md': '三' },
    { '改.md': '四', '删.md': null, '我.md': '五', '新.md': '六', '书.bin': Buffer.from([0]) },
  );
  expect(await revertedPaths(changes)).toEqual([]);
  await lay({ '我.md': '我的', '书.bin': null });
  await revertProjectFileChanges(project.id, changes);
  expect((await revertedPaths(changes)).sort()).toEqual(['删.md', '改.md', '新.md']);
});

test('where a disk ignores letter case, a renamed document is known by the name that it bears', async () => {
  const changes = await changesOf({ 'EP1.md': '雾' }, { 'EP1.md': null, 'ep1.md': '雾' });
  await symlink(at('ep1.md'), at('EP1.md'));
  expect(await revertedPaths(changes)).toEqual([]);
  await rename(at('ep1.md'), at('EP1.md'));
  await symlink(at('EP1.md'), at('ep1.md'));
  expect((await revertedPaths(changes)).sort()).toEqual(['EP1.md', 'ep1.md']);
});

const long = '长'.repeat(100_000);
const gbk = Buffer.from([0xce, 0xed, 0xb6, 0xc9]);

test.each([
  ['a\nb', 'a\nc', '--- before\n+++ after\n-a\n-b\n+a\n+c'],
  ['', '雾\r\n', '--- before\n+++ after\n+雾\r\n+'],
  ['一样', '一样', undefined],
])('the diff of %j and %j', (before, after, diff) => {
  expect(diffText(before, after)).toBe(diff);
  if (diff) expect(previousContentFromDiff(diff)).toBe(before);
});

test('a run’s changes are told by kind and path, with the texts that it takes to undo them', async () => {
  const changes = await changesOf(
    { 'b.md': '旧', 'a.md': 'x', '长.md': long, '旧稿.txt': gbk, '删.md': '别了', dist: '' },
    {
      'b.md': '\uFEFF新',
      'a.md': '',
      '长.md': `${long}。`,
      '旧稿.txt': Buffer.concat([gbk, gbk]),
      '删.md': null,
      '新.md': '',
      '.inkloom/scene.json': '{}',
      '.git/HEAD': 'x',
      '项目日志-雾渡-20300101-120000.zip': 'x',
      '.项目日志-雾渡-20300101-120000.1.tmp': 'x',
      '正文/.DS_Store': 'x',
      '~$设定.docx': 'x',
      'node_modules/a.js': 'x',
      dist: 'x',
    },
  );
  expect(changes.map(({ action, path }) => `${action} ${path}`)).toEqual([
    'create .inkloom/scene.json',
    'create 新.md',
    'modify 旧稿.txt',
    'modify 长.md',
    'modify a.md',
    'modify b.md',
    'delete 删.md',
  ]);
  const [, created, encoded, tooLong, emptied, changed, deleted] = changes;
  expect(created).toMatchObject({ nextContent: '', diff: undefined, status: 'applied' });
  for (const change of [encoded, tooLong]) {
    expect(change).toMatchObject({ previousContent: undefined, nextContent: undefined });
    expect(change?.diff).toBeUndefined();
  }
  expect(emptied).toMatchObject({ previousContent: 'x', nextContent: '' });
  expect(changed).toMatchObject({
    nextContent: '\uFEFF新',
    nextHash: createHash('sha256').update('\uFEFF新').digest('hex'),
  });
  expect(deleted).toMatchObject({ previousContent: '别了', diff: '--- before\n+++ after\n-别了' });
});

test('a document that a command has left in another encoding is marked, and comes back', async () => {
  const old = Buffer.concat([gbk, gbk]);
  const before = { '一.md': '雾渡', '全书.txt': long, '旧稿.txt': old, '空.db': '', '改.md': '一' };
  const run = {
    '一.md': gbk,
    '全书.txt': Buffer.concat([Buffer.from(`a${long}${long}${long}${long}`), gbk]),
    '旧稿.txt': Buffer.concat([old, gbk]),
    '空.db': Buffer.from([0]),
    '改.md': `a${long}${long}${long}${long}`,
  };
  const changes = await changesOf(before, run);
  const garbled = changes.filter(({ isGarbled }) => isGarbled).map(({ path }) => path);
  expect(garbled).toEqual(['一.md', '全书.txt']);
  await revertProjectFileChanges(project.id, changes);
  expect(await read('一.md')).toBe('雾渡');
});

test.each([
  [{ '雾.md': '他们这个时候来了。', '霧.txt': '他們這個時候來了。', '一.md': '一' }, ['霧.txt']],
  [{ '霧.txt': '他們這個時候來了。', '一.md': '一' }, []],
])('of %j only %j are told apart as traditional', async (texts, traditional) => {
  await lay(texts);
  const files = await followProjectFiles(project);
  expect(files.traditional).toEqual(traditional);
  await files.end();
});

test('documents that are not in UTF-8 are named, pictures and empty ones are not', async () => {
  const cloud = Buffer.from([0xd4, 0xc6]);
  await lay({ '雾.md': '雾', '云.txt': cloud, '云.png': cloud, '空.txt': '' });
  const files = await followProjectFiles(project);
  expect(files.otherEncodings).toEqual(['云.txt']);
  await files.end();
});

test('what could not be read before a run is no new file, which an undo would delete', async () => {
  await lay({ 'a.md': '一', '卷/b.md': '二', '新.md': '三' });
  const before = new Map(await snapshotProjectFiles(project));
  for (const path of ['卷/b.md', '新.md']) before.delete(path);
  const unread = new Map([...before, ['a.md', null], ['卷/', null]] as const);
  const changes = await detectProjectFileChanges(project, unread);
  expect(changes.map(({ action, path }) => `${action} ${path}`)).toEqual(['create 新.md']);
});

test('changes go back and forth any number of times', async () => {
  const before = { 'a.md': '\uFEFF一', 'b/c.md': '二' };
  const after = { 'a.md': '三\r\n', 'b/c.md': null, 'd/新.md': '四' };
  const changes = await changesOf(before, after);
  for (let round = 0; round < 2; round++) {
    const reverted = await revertProjectFileChanges(project.id, changes);
    expect(reverted).toMatchObject({ reverted: ['d/新.md', 'b/c.md', 'a.md'], skipped: [] });
    expect([await read('a.md'), await read('b/c.md'), await readdir(at('d'))]).toEqual([
      '\uFEFF一',
      '二',
      [],
    ]);
    expect(await revertedPaths(changes)).toEqual(['d/新.md', 'a.md', 'b/c.md']);
    const applied = await applyProjectFileChanges(project.id, changes);
    expect(applied).toMatchObject({ applied: ['b/c.md', 'a.md', 'd/新.md'], skipped: [] });
    expect([await read('a.md'), await read('d/新.md'), await readdir(at('b'))]).toEqual([
      '三\r\n',
      '四',
      [],
    ]);
  }
});

test('the folders that a run has made go with its files, and those of the author stay', async () => {
  await mkdir(at('卷二'));
  await lay({ '卷一/1.md': '一' });
  const files = await followProjectFiles(project);
  await lay({ '卷二/2.md': '二', '卷三/上/3.md': '三', '卷三/下/4.md': '四', '卷一/1.md': null });
  await rmdir(at('卷一'));
  const changes = await files.changes();
  await files.end();
  const folders = async () =>
    (await readdir(project.folderPath)).filter((name) => name !== 'README.md');
  await revertProjectFileChanges(project.id, changes);
  expect(await folders()).toEqual(['卷一', '卷二']);
  await applyProjectFileChanges(project.id, changes);
  expect(await folders()).toEqual(['卷三', '卷二']);
  await writeFile(at('卷三/我的.md'), '五');
  await revertProjectFileChanges(project.id, changes);
  expect(await readdir(at('卷三'))).toEqual(['我的.md']);
});

test('what the author did after the run is never undone', async () => {
  const picture = Buffer.from([0, 1, 2]);
  const changes = await changesOf(
    { '改.md': '一', '删.md': '二' },
    { '改.md': '三', '删.md': null, '图.png': picture, '长.md': long, '新.md': '四', '空.md': '' },
  );
  const author = {
    '改.md': '我的',
    '删.md': '我的',
    '图.png': '我的',
    '长.md': '我的',
    '空.md': '我的',
  };
  await lay({ ...author, '新.md': null });
  const changed = '文件已在本轮之后被修改，已跳过。';
  const { reverted, skipped } = await revertProjectFileChanges(project.id, changes);
  expect(reverted).toEqual([]);
  expect(Object.fromEntries(skipped.map(({ path, reason }) => [path, reason]))).toEqual({
    '改.md': changed,
    '删.md': '文件已在本轮之后重新创建，已跳过。',
    '图.png': changed,
    '长.md': changed,
    '新.md': changed,
    '空.md': changed,
  });
  for (const path of Object.keys(author)) expect(await read(path)).toBe('我的');
});

test('what is no longer as a run left it is told, and nothing else', async () => {
  const changes = await changesOf(
    { '删.md': '一', '去.md': '二' },
    { '删.md': null, '去.md': null, '改.md': '三', '乱.md': '四', '新.md': '五', '留.md': '六' },
  );
  // No document is as young as that.
  const listUnseen = (known: typeof changes) =>
    listUnseenTexts(project, [[{ type: 'file-change', changes: known, at: '' }]], '9');
  const listed = async () => {
    const rewritten = await listUnseen(changes);
    return Object.fromEntries(rewritten.map(({ path, since }) => [path, since !== undefined]));
  };
  expect(await listed()).toEqual({});
  await lay({ '删.md': '一', '改.md': '三，续', '乱.md': gbk, '新.md': null });
  expect(await listed()).toEqual({ '删.md': true, '改.md': true, '乱.md': true, '新.md': false });

  await lay({ '删.md': null, '改.md': '三', '乱.md': '四', '新.md': '五' });
  expect(await listed()).toEqual({});
  await revertProjectFileChanges(project.id, changes);
  expect(Object.keys(await listed())).toHaveLength(changes.length);
  const takenBack = (await listUnseen(changes)).filter(({ isTakenBack }) => isTakenBack);
  expect(takenBack.map(({ path }) => path).sort()).toEqual(['删.md', '去.md']);
  await applyProjectFileChanges(project.id, changes);
  expect(await listed()).toEqual({});

  // Another run has written to it in the same minutes.
  const shared = changes.map((change) => ({ ...change, hasOtherWriter: true as const }));
  expect((await listUnseen(shared)).map(({ path }) => path).sort()).toEqual([
    '乱.md',
    '改.md',
    '新.md',
    '留.md',
  ]);

  // Neither what another conversation writes for a skill nor what is copied from a reference book is part of the work.
  const beside = ['skill-drafts/1/SKILL.md', '拆书参考/雾渡/1/索引.md'];
  await lay({ ...Object.fromEntries(beside.map((path) => [path, '一'])), '后.md': '二' });
  const since = await listUnseenTexts(project, [[{ type: 'file-change', changes, at: '' }]], '');
  const paths = since.map(({ path }) => path);
  expect(paths).toContain('后.md');
  expect(paths.filter((path) => beside.includes(path))).toEqual([]);
});

test.each<[string, Files, readonly string[]]>([
  ['under other names', { '8.md': null, '9.md': null, '七.md': '8', '八.md': '9' }, ['八.md']],
  ['in each other’s place', { '8.md': '9', '9.md': '8' }, ['8.md', '9.md']],
  ['into one', { '8.md': '89', '9.md': null }, ['8.md']],
])(
  'an author’s words in a chapter that the agent has only moved are told: %s',
  async (_how, to, unseen) => {
    const texts = { '8': '雾里的桥上没有一个人。', '9': '桥下的船今夜没有点灯。' };
    const written = await changesOf(
      {},
      { '8.md': `# 8\n${texts['8']}`, '9.md': `# 9\n${texts['9']}` },
    );
    const own = { ...texts, '9': `${texts['9']}我的。` };
    await lay({ '9.md': `# 9\n${own['9']}` });
    const chapter = (path: string, numbers: string) =>
      [`# ${path}`, ...Array.from(numbers, (number) => own[number as '8' | '9'])].join('\n');
    const moved = Object.entries(to).map(([path, numbers]) => [
      path,
      numbers && chapter(path, String(numbers)),
    ]);
    const runs = [written, await changesOf({}, Object.fromEntries(moved))];
    const events = runs.map((changes) => [{ type: 'file-change' as const, changes, at: '' }]);
    const listed = await listUnseenTexts(project, events, '9');
    expect(listed.map(({ path }) => path).sort()).toEqual(unseen);
  },
);

test('an agent still knows what it has read under another name', async () => {
  const moved = await changesOf({ '旧.md': '雾。' }, { '旧.md': null, '新.md': '雾。' });
  const hashes = moved.flatMap(({ nextHash }) => nextHash ?? []);
  // Its author has written on there before its end.
  const changes = moved.map((change) => ({ ...change, isPartlyUnseen: true as const }));
  await lay({ '新.md': '雾。她笑了。' });
  const events = [
    { type: 'read' as const, paths: ['旧.md'], hashes, at: '' },
    { type: 'file-change' as const, changes, at: '' },
  ];
  expect(await listUnseenTexts(project, [events], '9')).toMatchObject([
    { path: '新.md', learnt: [...hashes, { found: '雾。', left: '雾。' }] },
  ]);
});

test.each<[string, Files, readonly string[], readonly string[]]>([
  ['nothing else has happened', {}, ['2 二', '3 三', '5 五'], ['3 二', '4 三']],
  ['the author writes on in one', { '3': '二，我的' }, ['3 二，我的', '4 三', '5 五'], []],
  ['the author writes on in the last', { '4': '三，我的' }, ['3 二', '4 三，我的', '5 五'], []],
  ['a new one stands in the old place', { '2': '新' }, ['2 新', '3 二', '4 三', '5 五'], []],
  ['the author has deleted one since', { '3': null }, ['2 二', '4 三', '5 五'], []],
  ['one lies elsewhere by now', { '3': null, '7': '二' }, ['4 三', '5 五', '7 二'], []],
])('chapters that were numbered anew go back together: %s', async (_what, own, left, applied) => {
  const before = { '2': '二', '3': '三', '5': '五' };
  const changes = await changesOf(before, { '2': null, '3': '二', '4': '三', '5': '五，续' });
  const texts = async () => {
    const paths = (await readdir(project.folderPath)).filter((path) => /^\d$/.test(path));
    return Promise.all(paths.sort().map(async (path) => `${path} ${await read(path)}`));
  };
  await lay(own);
  await revertProjectFileChanges(project.id, changes);
  expect(await texts()).toEqual(left);
  await applyProjectFileChanges(project.id, changes);
  const again = applied.length > 0 ? [...applied, '5 五'] : left;
  expect(await texts()).toEqual(again.map((text) => text.replace('5 五', '5 五，续')));
});

test('an outline that only shares a line with another one goes back without it', async () => {
  const outline = (mood: string, event: string) =>
    `- 视角：沈渡，第三人称限知\n- 情绪线：${mood}\n- 事件：${event}\n`;
  const changes = await changesOf(
    {
      '5.md': outline('压抑→紧张→释然', '沈渡在码头拿到盐引。'),
      '6.md': outline('平静→不安→惊惧', '旧名从沉船的名册传出来。'),
    },
    {
      '5.md': outline('平静→不安→惊惧', '沈渡没有拿到盐引。'),
      '6.md': outline('惊惧→愤怒→决断', '沈渡沿河找顾三，只找到一只鞋。'),
    },
  );
  await lay({ '6.md': '我的' });
  expect((await revertProjectFileChanges(project.id, changes)).reverted).toEqual(['5.md']);
});

test('of chapters that were moved as they are, one that was written on since stays there alone', async () => {
  const note =
    '求月票！每晚八点更新，喜欢的朋友请点收藏，投一张推荐票，也欢迎加入读者群一起聊剧情，谢谢大家。';
  const chapters = ['一', '二', '三'].map((name) => [`${name}.md`, `${name}\n${note}`] as const);
  const moved = chapters.flatMap(([path, text]) => [
    [path, null] as const,
    [`连载/${path}`, text] as const,
  ]);
  const changes = await changesOf(Object.fromEntries(chapters), Object.fromEntries(moved));
  await lay({ '连载/二.md': '我的' });
  const { reverted } = await revertProjectFileChanges(project.id, changes);
  expect(reverted.toSorted()).toEqual(['一.md', '三.md', '连载/一.md', '连载/三.md']);
});

test('of a moved chapter no end goes back alone while the other one has to stay', async () => {
  const text = '桥上没有人。';
  const changes = await changesOf({ '一.md': text }, { '一.md': null, '二.md': text });
  const [made = [], deleted = []] = changes.map((change) => [change]);
  const undo = async (some: readonly ProjectFileChange[], others: readonly ProjectFileChange[]) =>
    (await revertProjectFileChanges(project.id, some, others)).reverted;
  expect(await undo(made, deleted)).toEqual([]);
  expect(await undo(deleted, made)).toEqual([]);
  // A later reply has moved it on.
  await lay({ '二.md': null, '三.md': text });
  expect(await undo(deleted, made)).toEqual([]);
  // Its author has deleted it since.
  await lay({ '三.md': null });
  expect(await undo(deleted, made)).toEqual(['一.md']);
  // What was written to it later goes back before.
  const first = await changesOf({}, { '四.md': `${text}${text}她没有来，船也没有来。` });
  const then = await changesOf({}, { '四.md': text });
  expect(await undo(then, first)).toEqual(['四.md']);
});

test('a chapter of an old editor does not come back beside the one that was made of it', async () => {
  await lay({ '一.txt': Buffer.concat([...Array(5).fill(gbk), Buffer.from([0xa1, 0xa3])]) });
  const files = await followProjectFiles(project, at('../files-before'));
  await lay({ '一.txt': null, '一.md': `${'雾渡'.repeat(5)}。` });
  const changes = await files.changes();
  await files.end();
  await lay({ '一.md': `${'雾渡'.repeat(5)}。我的` });
  expect((await revertProjectFileChanges(project.id, changes)).reverted).toEqual([]);
});

test.each<[string, Files, readonly string[]]>([
  ['the author writes on in the list that is left', { '全书.md': '目录，我的' }, []],
  ['the author writes on in the rest', { '全书.md': `乙${long}我的` }, []],
  ['the author writes on in what was taken out', { '一.md': '我的' }, ['全书.md']],
])(
  'what was taken out of a novel goes when that can come back: %s',
  async (_who, own, reverted) => {
    await lay({ '全书.md': `甲${long}\n乙${long}` });
    const files = await followProjectFiles(project, at('../files-before'));
    const rest = String(own['全书.md'] ?? '目录').replace(/，?我的$/, '');
    await lay({ '全书.md': rest, '一.md': `甲${long}` });
    const changes = await files.changes();
    await files.end();
    await lay(own);
    expect((await revertProjectFileChanges(project.id, changes)).reverted).toEqual(reverted);
    expect(await readdir(project.folderPath)).toContain('一.md');
  },
);

test('chapters are not taken out of a novel again in which its author has written on', async () => {
  const chapters = ['一', '二', '三', '四'].map((name) => name + long.slice(0, 30_000));
  const novel = chapters.join('\n');
  await lay({ '全书.md': novel });
  const files = await followProjectFiles(project, at('../files-before'));
  await lay(Object.fromEntries(chapters.map((text) => [`${text[0]}.md`, text])));
  await lay({ '全书.md': '目录' });
  const changes = await files.changes();
  await files.end();
  await revertProjectFileChanges(project.id, changes);
  await author({ '全书.md': `${novel}\n我的` });
  expect((await applyProjectFileChanges(project.id, changes)).applied).toEqual([]);
  expect(await readdir(project.folderPath)).toEqual(['README.md', '全书.md']);
});

test('words that a run took out and put back do not go where the first cannot be undone', async () => {
  await lay({ '全书.md': `甲${long}\n乙${long}` });
  const files = await followProjectFiles(project, at('../files-before'));
  await lay({ '全书.md': `甲${long}` });
  await author({ '全书.md': `甲${long}，我的` });
  await lay({ '全书.md': `甲${long}\n乙${long}` });
  const changes = await files.changes();
  await files.end();
  await revertProjectFileChanges(project.id, changes);
  expect(await read('全书.md')).toContain('乙');
});

/** The author's hand in the workbench, as the pages reach it. */
const author = (files: Files) =>
  Promise.all(
    Object.entries(files).map(([path, content]) =>
      content === null
        ? deleteProjectFile(project.id, path)
        : writeProjectFile(project.id, path, String(content)),
    ),
  );

test.each<[string, readonly ('agent' | 'author')[], readonly (string | null)[], string[], string]>([
  ['only the author writes', ['author', 'author'], ['二', '三'], [], '三'],
  ['the author deletes', ['author'], [null], [], ''],
  ['the agent goes on from the author’s text', ['author', 'agent'], ['二', '三'], ['二→三'], '二'],
  ['the author writes over the agent’s text', ['agent', 'author'], ['二', '三'], ['一→二'], '三'],
  ['the author deletes the agent’s text', ['agent', 'author'], ['二', null], ['一→二'], ''],
  [
    'both go on in turn',
    ['agent', 'author', 'agent'],
    ['二', '三', '四'],
    ['一→二', '三→四'],
    '三',
  ],
  [
    'the agent writes its text over the author’s',
    ['author', 'agent'],
    ['二', '一'],
    ['二→一'],
    '二',
  ],
  [
    'the agent writes anew what the author deleted',
    ['agent', 'author', 'agent'],
    ['二', null, '三'],
    ['一→二', 'undefined→三'],
    '',
  ],
  [
    'the agent goes on from what the author saved again',
    ['agent', 'author', 'agent'],
    [null, '二', '三'],
    ['一→undefined', '二→三'],
    '二',
  ],
  ['the author takes it back', ['author', 'author', 'agent'], ['二', '一', '三'], ['一→三'], '一'],
  [
    'the author writes in other lines than the agent',
    ['author', 'agent', 'author', 'agent'],
    ['一\n\n二\n\n三', '甲\n\n二\n\n三', '甲\n\n二\n\n三我', '甲\n\n乙\n\n三我'],
    ['一\n\n二\n\n三→甲\n\n二\n\n三', '甲\n\n二\n\n三我→甲\n\n乙\n\n三我'],
    '一\n\n二\n\n三我',
  ],
  [
    'the author writes in a row between those of the agent',
    ['author', 'agent', 'author', 'agent'],
    ['一\n二\n三', '甲\n二\n三', '甲\n二我\n三', '甲\n二我\n丙'],
    ['一\n二\n三→甲\n二\n三', '甲\n二我\n三→甲\n二我\n丙'],
    '一\n二我\n三',
  ],
])('an undo takes none of the author’s words: %s', async (_who, hands, texts, expected, left) => {
  await lay({ 'a.md': '一' });
  const files = await followProjectFiles(project);
  for (const [turn, hand] of hands.entries()) {
    await (hand === 'agent' ? lay : author)({ 'a.md': texts[turn] ?? null });
  }
  const changes = await files.changes();
  files.end();
  expect(changes.map((each) => `${each.previousContent}→${each.nextContent}`)).toEqual(expected);
  await revertProjectFileChanges(project.id, changes);
  expect(await read('a.md').catch(() => '')).toBe(left);
  await applyProjectFileChanges(project.id, changes);
  expect(await read('a.md').catch(() => null)).toBe(texts.at(-1));
});

test('after any history an undo leaves what the author wrote last, and a redo what the agent did', async () => {
  let seed = 1;
  const pick = <T>(...of: readonly [T, ...T[]]): T => {
    seed = (seed * 48_271) % 2_147_483_647;
    return of[seed % of.length] ?? of[0];
  };
  const paths = ['a.md', 'b.md', '卷/a.md'] as const;
  const state = async () => {
    const texts = paths.map(async (path) => [path, await read(path).catch(() => null)] as const);
    return Object.fromEntries(await Promise.all(texts));
  };
  for (let run = 0; run < 8; run++) {
    const own: Files = await state();
    const files = await followProjectFiles(project);
    const story: string[] = [];
    for (let step = 0; step < 6; step++) {
      const path = pick(...paths);
      const text = `${pick('', '\uFEFF', '雾\r\n')}${run}.${step}`;
      const hand = pick('author', 'agent', 'agent deletes');
      story.push(`${hand}: ${path}`);
      if (hand === 'author') {
        await author({ [path]: text });
        own[path] = text;
      } else if (hand === 'agent') await lay({ [path]: text });
      else await rm(at(path), { force: true });
    }
    const changes = await files.changes();
    files.end();
    const done = await state();
    for (let round = 0; round < 2; round++) {
      await revertProjectFileChanges(project.id, changes);
      expect(await state(), story.join(', ')).toEqual(own);
      await applyProjectFileChanges(project.id, changes);
      expect(await state(), story.join(', ')).toEqual(done);
    }
  }
});

test('a document that became a folder, and a folder that became one, go back and forth', async () => {
  await lay({ 人物: '林遥', '卷/一.md': '雾', '卷/二/三.md': '渡' });
  const snapshot = await snapshotProjectFiles(project);
  await lay({ 人物: null, '人物/林遥.md': '舟' });
  await rm(at('卷'), { recursive: true });
  await lay({ 卷: '雾渡' });
  const changes = await detectProjectFileChanges(project, snapshot);
  const paths = changes.map(({ path }) => path).sort();
  for (let round = 0; round < 2; round++) {
    expect((await revertProjectFileChanges(project.id, changes)).skipped).toEqual([]);
    expect([await read('人物'), await read('卷/一.md'), await read('卷/二/三.md')]).toEqual([
      '林遥',
      '雾',
      '渡',
    ]);
    expect((await revertedPaths(changes)).sort()).toEqual(paths);
    expect((await applyProjectFileChanges(project.id, changes)).skipped).toEqual([]);
    expect([await read('人物/林遥.md'), await read('卷')]).toEqual(['舟', '雾渡']);
    expect(await revertedPaths(changes)).toEqual([]);
  }
});

test('what a run made and its record does not hold comes back as well', async () => {
  const run = { '全书.md': long, '书.docx': Buffer.from([80, 75, 0, 1]), '改.md': gbk };
  const changes = await changesOf({ '改.md': '一' }, run);
  for (let round = 0; round < 2; round++) {
    expect((await revertProjectFileChanges(project.id, changes)).skipped).toEqual([]);
    expect(await readdir(project.folderPath)).toEqual(['README.md', '改.md']);
    expect(await read('改.md')).toBe('一');
    expect(await revertedPaths(changes)).toHaveLength(3);
    expect((await applyProjectFileChanges(project.id, changes)).skipped).toEqual([]);
    for (const [path, content] of Object.entries(run)) {
      expect(await readFile(at(path))).toEqual(Buffer.from(content));
    }
  }
});

test('of a long text the lines that differ are told, and an undo brings back all of it', async () => {
  const lines = Array.from({ length: 9 }, (_, line) => `${line}${'长'.repeat(20_000)}`);
  const text = lines.join('\r\n');
  await lay({ '改.txt': text, '加.txt': text, '写.txt': text, '校.txt': text });
  const files = await followProjectFiles(project, at('../files-before'));
  await lay({
    '改.txt': text.replace('\r\n3长', '\n三长').replace('\n7长', '\n七长'),
    '加.txt': text.replace('\n5长', '\n新\n5长'),
    '写.txt': text.replaceAll('长', '很短很短很'),
    '校.txt': text.replace('\n1长', '\n新\n1长').replace('\n8长', '\n八长'),
  });
  // As after a round of a goal.
  await files.changes();
  const changes = await files.changes();
  await files.end();
  const told = changes.map(({ diff }) => diff?.split('\n').map((line) => line.slice(0, 2)));
  expect(told.sort()).toEqual([
    ['--', '++', '@@', ' 0', '+新', '@@', ' 7', '-8', '+八'],
    ['--', '++', '@@', ' 2', '-3', '+三', '@@', ' 6', '-7', '+七'],
    ['--', '++', '@@', ' 4', '+新'],
    undefined,
  ]);
  expect((await revertProjectFileChanges(project.id, changes)).skipped).toEqual([]);
  expect(await read('改.txt')).toBe(text);
});

test('what changed in documents of old editors can be read', async () => {
  const line = Buffer.from('\n');
  await lay({ '改.txt': Buffer.concat([gbk, line, gbk]), '删.txt': gbk });
  const files = await followProjectFiles(project, at('../files-before'));
  await lay({ '改.txt': Buffer.concat([gbk, line, gbk, gbk]), '删.txt': null, '新.txt': gbk });
  const changes = await files.changes();
  await files.end();
  const told = changes.map(({ path, diff }) => [path, ...(diff?.split('\n').slice(3) ?? [])]);
  expect(told).toEqual([
    ['新.txt', '+雾渡'],
    ['改.txt', ' 雾渡', '-雾渡', '+雾渡雾渡'],
    ['删.txt', '-雾渡'],
  ]);
  expect((await revertProjectFileChanges(project.id, changes)).skipped).toEqual([]);
  expect(await readFile(at('删.txt'))).toEqual(gbk);
});

test('a long text, a foreign document and a picture that an agent changed or deleted come back', async () => {
  const bytes = Buffer.from([80, 75, 0, 1]);
  const before = { '全书.txt': long, '书.docx': bytes, '旧稿.txt': gbk, '封面.png': gbk };
  const after = { '全书.txt': `${long}。`, '书.docx': null, '旧稿.txt': '雾渡', '封面.png': null };
  await lay({ '0 参考/图鉴.pdf': Buffer.alloc(32 * 1024 * 1024) });
  await lay(before);
  const files = await followProjectFiles(project, at('../files-before'));
  await lay(after);
  const changes = await files.changes();
  await files.end();
  for (let round = 0; round < 2; round++) {
    expect((await revertProjectFileChanges(project.id, changes)).skipped).toEqual([]);
    for (const [path, content] of Object.entries(before)) {
      expect(await readFile(at(path))).toEqual(Buffer.from(content));
    }
    expect(await revertedPaths(changes)).toHaveLength(4);
    expect((await applyProjectFileChanges(project.id, changes)).skipped).toEqual([]);
    expect([await read('全书.txt'), await read('旧稿.txt')]).toEqual([`${long}。`, '雾渡']);
    expect(await revertedPaths(changes)).toEqual([]);
  }
});

test('what the author copies in, deletes or undoes while the agent works is not the agent’s', async () => {
  const earlier = await changesOf({ '卷/a.md': '一', '卷/b.md': '二' }, { '卷/a.md': '三' });
  await lay({ '弃/x.md': '弃', '弃/y.md': '稿' });
  const files = await followProjectFiles(project);
  await lay({ '新.md': '写' });
  await deleteProjectFile(project.id, '弃');
  await copyExternalFiles(project.id, [at('卷')], '抄');
  await revertProjectFileChanges(project.id, earlier);
  const changes = await files.changes();
  files.end();
  expect(changes.map(({ path }) => path)).toEqual(['新.md']);
});

test('what the author saves while the files are being compared is no change of the agent’s', async () => {
  await lay(Object.fromEntries(Array.from({ length: 200 }, (_, n) => [`${n}.md`, '一'])));
  let isCompared = false;
  let saves = 0;
  const saving = (async () => {
    while (!isCompared) await author({ [`${saves++ % 200}.md`]: `二${saves}` });
  })();
  const files = await followProjectFiles(project);
  const changes: ProjectFileChange[] = [];
  // On a slow disk one save may take longer than to compare all files.
  do changes.push(...(await files.changes()));
  while (saves < 2);
  isCompared = true;
  await saving;
  files.end();
  expect(changes).toEqual([]);
});

test('a sentence of a novel that agent and author have written in turns is its author’s again', async () => {
  const novel = (sentence: string) => `${long}\n雾起。\n${sentence}\n${long}`;
  await lay({ '全书.md': novel('他站着，看着河上的船。') });
  beginRootRunWindow(project.id, 'r');
  const files = await followProjectFiles(project, at('../files-before'), 'r');
  const command = async (sentence: string) => {
    await changeSteps(project, 'r', (steps) => steps.set('sed', undefined));
    await lay({ '全书.md': novel(sentence) });
    await changeSteps(project, 'r', (steps) => steps.clear());
  };
  await command('他走了，没有回头。');
  await author({ '全书.md': novel('他走了，回头看了一眼。') });
  await command('她留下了。');
  const changes = await files.changes();
  await files.end();
  endRootRunWindow('r');
  expect((await revertProjectFileChanges(project.id, changes)).skipped).toEqual([]);
  expect(await read('全书.md')).toContain('回头看了一眼');
  expect((await applyProjectFileChanges(project.id, changes)).skipped).toEqual([]);
  expect(await read('全书.md')).toContain('她留下了');
});

test('the only document of a work comes back, though its author has begun another one since', async () => {
  await lay({ 'README.md': null, '全书.md': '雾' });
  beginRootRunWindow(project.id, 'r');
  const files = await followProjectFiles(project, undefined, 'r');
  await changeSteps(project, 'r', (steps) => steps.set('rm', undefined));
  await lay({ '全书.md': null });
  await changeSteps(project, 'r', (steps) => steps.clear());
  await author({ '新.md': '我的' });
  const changes = await files.changes();
  await files.end();
  endRootRunWindow('r');
  await revertProjectFileChanges(project.id, changes);
  expect([await read('全书.md'), await read('新.md')]).toEqual(['雾', '我的']);
});

test('what a run wrote comes back, though the disk had gone away before its end', async () => {
  await lay({ 'a.md': '雾' });
  beginRootRunWindow(project.id, 'r');
  const files = await followProjectFiles(project, undefined, 'r');
  await changeSteps(project, 'r', (steps) => steps.set('x', undefined));
  await lay({ 'a.md': '写坏了' });
  await changeSteps(project, 'r', (steps) => steps.clear());
  await rename(project.folderPath, at('../away'));
  const changes = await files.changes();
  await files.end();
  endRootRunWindow('r');
  await rename(at('../away'), project.folderPath);
  await revertProjectFileChanges(project.id, changes);
  expect(await read('a.md')).toBe('雾');
});

test('a long text that another program has moved comes back once an agent has written over it', async () => {
  await lay({ '一.md': `一${long}`, '二.md': `二${long}` });
  beginRootRunWindow(project.id, 'r');
  const files = await followProjectFiles(project, at('../files-before'), 'r');
  const duringCommand = async (run: Files) => {
    await changeSteps(project, 'r', (steps) => steps.set('x', undefined));
    await lay(run);
    await changeSteps(project, 'r', (steps) => steps.clear());
  };
  await lay({ '二.md': `三${long}` });
  await duringCommand({});
  await lay({ '一.md': `三${long}`, '二.md': null });
  await duringCommand({ '一.md': '写坏了' });
  const changes = await files.changes();
  await files.end();
  endRootRunWindow('r');
  await revertProjectFileChanges(project.id, changes);
  expect(await read('一.md')).toBe(`三${long}`);
});

const change = (rest: Partial<ProjectFileChange>): ProjectFileChange => ({
  id: 'c',
  action: 'modify',
  path: 'a.md',
  status: 'applied',
  ...rest,
});

test.each<[string, Partial<ProjectFileChange>, string]>([
  ['nothing old is known', {}, '缺少可回滚的文本快照。'],
  ['the path leaves the project', { path: '../a.md' }, 'Path escapes project folder: ../a.md'],
  [
    'it is a picture now',
    { path: '图', previousContent: 'x', nextContent: 'y' },
    'File is not text',
  ],
  [
    'it is a folder now',
    { path: '夹', previousContent: 'x', nextContent: 'y' },
    'Path is not a file',
  ],
  [
    'it grew too long',
    { path: '长', previousContent: 'x', nextContent: 'y' },
    'File is too large to verify',
  ],
])('a revert is refused when %s', async (_why, rest, reason) => {
  await lay({ 'a.md': 'x', 图: Buffer.from([0]), '夹/x': '', 长: long.repeat(4) });
  const { skipped } = await revertProjectFileChanges(project.id, [change(rest)]);
  expect(skipped).toEqual([{ path: rest.path ?? 'a.md', reason }]);
});

test.each<[string, Partial<ProjectFileChange>, string]>([
  ['a deletion of unknown text', { action: 'delete' }, '缺少可重新应用的文本快照。'],
  [
    'a deletion of a changed file',
    { action: 'delete', previousContent: 'y' },
    '文件已在撤销之后被修改，已跳过。',
  ],
  ['no new text', { previousContent: 'x' }, '缺少可重新应用的目标内容。'],
  ['no old text', { nextContent: 'y' }, '缺少可校验的撤销后内容。'],
  [
    'a changed file',
    { previousContent: 'z', nextContent: 'y' },
    '文件已在撤销之后被修改，已跳过。',
  ],
  [
    'a file made anew',
    { action: 'create', nextContent: 'y' },
    '文件已在撤销之后重新创建，已跳过。',
  ],
])('re-applying %s is refused', async (_what, rest, reason) => {
  await lay({ 'a.md': 'x' });
  const { skipped } = await applyProjectFileChanges(project.id, [change(rest)]);
  expect(skipped).toEqual([{ path: 'a.md', reason }]);
  expect(await read('a.md')).toBe('x');
});

test('of several changes to one file the last one counts, and older records work by their diff', async () => {
  await lay({ 'a.md': '三' });
  const changes = [
    change({ previousContent: '一', nextContent: '二' }),
    change({ path: '\\a.md', diff: diffText('二', '三') }),
    change({ action: 'delete', path: '早没了.md', previousContent: 'x' }),
  ];
  expect(await revertProjectFileChanges(project.id, changes)).toMatchObject({
    reverted: ['早没了.md', 'a.md'],
  });
  expect(await read('a.md')).toBe('二');
});

test('a search finds lines whatever their case, sub-folders first, and stops at eighty', async () => {
  await lay({
    '正文/b.md': 'x\n  ABC 雾 \r\n',
    '正文/卷/a.TXT': 'Abc雾',
    'a.md': 'abc雾\n'.repeat(100),
    'a.png': 'abc雾',
    '.藏/a.md': 'abc雾',
    'dist/a.md': 'abc雾',
  });
  await symlink(at('正文'), at('回环'));
  for (const query of [' aBc ', '雾']) {
    const hits = await searchProjectFiles(project.id, query);
    expect(hits).toHaveLength(80);
    expect(hits.slice(0, 3)).toEqual([
      { path: '正文/卷/a.TXT', line: 1, preview: 'Abc雾' },
      { path: '正文/b.md', line: 2, preview: 'ABC 雾' },
      { path: 'a.md', line: 1, preview: 'abc雾' },
    ]);
  }
  await lay({ '旧稿.txt': gbk });
  expect(await searchProjectFiles(project.id, '渡')).toContainEqual({
    path: '旧稿.txt',
    line: 1,
    preview: '雾渡',
  });
  expect(await searchProjectFiles('nowhere', ' ')).toEqual([]);
  expect(await searchProjectFiles(project.id, '没有这个词')).toEqual([]);
});

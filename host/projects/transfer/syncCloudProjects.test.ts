import { existsSync } from 'node:fs';
import { mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeEach, expect, test, vi } from 'vitest';
import { writeJsonFile } from '../../disk/jsonFiles';
import { packTexts } from '../../testing/testSite';
import { listConversations } from '../conversations';
import { ensureUserWorkspace } from '../dataRoots';
import { createProject } from '../newProject';
import { listProjects } from '../projectList';
import { projectStateRoot } from '../stateRoots';
import { canBeNamed } from './cloudPackage';
import { syncCloudProjects } from './syncCloudProjects';

const account = vi.hoisted(() => ({
  listDesktopCloudProjects: vi.fn(),
  fetchDesktopProjectPackage: vi.fn(),
  confirmDesktopProjectSync: vi.fn(async () => {}),
}));
vi.mock('../../auth/accountWork', () => account);

const packages = new Map<string, Readonly<Record<string, string>>>();
const manifest = (projectName = '') =>
  JSON.stringify({ format: 'inkloom-project', origin: { projectName } });

/** Lets the account have these projects, each under its id as its name. */
function offer(projects: Readonly<Record<string, Readonly<Record<string, string>>>>) {
  packages.clear();
  for (const [id, files] of Object.entries(projects)) packages.set(id, files);
  account.listDesktopCloudProjects.mockResolvedValue({
    syncEnabled: true,
    alreadySynced: false,
    projects: Object.keys(projects).map((id) => ({ id, name: id, syncable: id !== '不带' })),
  });
}

beforeEach(async () => {
  const { workspacePath, projectsPath } = await ensureUserWorkspace();
  for (const folder of [workspacePath, projectsPath]) {
    await rm(folder, { recursive: true, force: true });
  }
  await ensureUserWorkspace();
  vi.clearAllMocks();
  account.fetchDesktopProjectPackage.mockImplementation(
    async (id) => (await packTexts(packages.get(id) ?? {})).bytes,
  );
});

test('the works of an account come down once, with their conversations and as what they are', async () => {
  await listProjects();
  offer({
    雾: {
      'manifest.json': manifest(' 雾渡 '),
      'files/README.md': '我自己的',
      'files/05-剧本/EP001.md': '第一集',
      'files/a.md': '小',
      'files/A.md': '大',
      'state/project.json': JSON.stringify({ id: '../别的', name: '别的', scene: 'short-drama' }),
      'state/conversations/index.json': JSON.stringify([
        { id: 'c1', projectId: '别的', title: '开篇' },
      ]),
      'state/conversations/c1.jsonl': '',
      'else/x': '不要',
    },
    伞匠: { 'manifest.json': manifest() },
    不带: {},
  });

  const [result, same] = await Promise.all([syncCloudProjects(), syncCloudProjects()]);

  expect(result).toEqual({
    triggered: true,
    synced: ['雾', '伞匠'],
    skipped: ['不带'],
    failed: [],
  });
  expect(same).toBe(result);
  expect(account.confirmDesktopProjectSync.mock.calls).toEqual([[['雾', '伞匠']]]);
  const projects = await listProjects();
  expect(projects.map(({ id, name, scene }) => [id, name, scene])).toEqual([
    ['伞匠', '伞匠', 'novel'],
    ['雾渡', '雾渡', 'short-drama'],
    ['未命名项目', '未命名项目', 'novel'],
  ]);
  const folder = projects[1]?.folderPath ?? '';
  const read = (name: string) => readFile(join(folder, name), 'utf8');
  expect(await Promise.all(['README.md', 'a.md', 'A.md'].map(read))).toEqual([
    '我自己的',
    '小',
    '大',
  ]);
  expect(await readdir(folder)).not.toContain('else');
  expect((await listConversations('雾渡')).map(({ id, projectId }) => [id, projectId])).toEqual([
    ['c1', '雾渡'],
  ]);
  expect((await syncCloudProjects()).reason).toBe('本机已有项目，不同步');
});

const many = (count: number) =>
  Object.fromEntries(Array.from({ length: count }, (_, index) => [`files/${index}.md`, '']));

test.each([
  ['one file too many', 'skipped', many(1003)],
  ['a file that is one byte too long', 'skipped', { 'files/a': 'a'.repeat(2 * 1024 * 1024 + 1) }],
  ['another format', 'failed', { 'manifest.json': '{"format":"zip"}' }],
  ['a folder where a file stands', 'failed', { 'files/a': '', 'files/a/b': '' }],
])('a package with %s is %s', async (_what, outcome, files) => {
  offer({ 雾: { 'manifest.json': manifest(), ...files } });
  expect(await syncCloudProjects()).toMatchObject({ triggered: true, [outcome]: ['雾'] });
  expect(account.confirmDesktopProjectSync).not.toHaveBeenCalled();
  const { workspacePath, projectsPath } = await ensureUserWorkspace();
  expect(await readdir(projectsPath)).toEqual([]);
  expect(existsSync(join(workspacePath, 'project-sync.json'))).toBe(false);
});

test('an id that leads elsewhere is never asked for, and the other works come all the same', async () => {
  offer({ '../雾': {}, 伞匠: { 'manifest.json': manifest() } });
  expect(await syncCloudProjects()).toMatchObject({ synced: ['伞匠'], failed: ['../雾'] });
  expect(account.fetchDesktopProjectPackage.mock.calls).toEqual([['伞匠']]);
  expect(account.confirmDesktopProjectSync).not.toHaveBeenCalled();
});

test('what an import left that was cut off is gone before the next one', async () => {
  const { workspacePath, projectsPath } = await ensureUserWorkspace();
  const folders = [join(projectsPath, '雾'), projectStateRoot('雾')];
  for (const folder of folders) await mkdir(folder, { recursive: true });
  await writeFile(join(folders[0] ?? '', '半章.md'), '半');
  await writeJsonFile(join(workspacePath, 'project-import.json'), { id: '雾', folders });
  offer({ 雾: { 'manifest.json': manifest() } });
  await syncCloudProjects();
  expect((await listProjects()).map(({ id }) => id)).toEqual(['雾']);
  expect(await readdir(join(projectsPath, '雾'))).toEqual(['README.md']);
});

test('an import that was cut off goes on with the next start, and brings nothing twice', async () => {
  const { workspacePath } = await ensureUserWorkspace();
  const whole = { 'manifest.json': manifest() };
  offer({ 雾: whole, 伞匠: whole });
  const begun = await createProject({ name: '雾' });
  const place = (name: string) => join(workspacePath, name);
  await writeJsonFile(place('project-sync-progress.json'), { userId: '', synced: [] });
  const folders = [begun.folderPath, projectStateRoot('雾')];
  await writeJsonFile(place('project-import.json'), { id: '雾', cloudId: '雾', folders });

  account.listDesktopCloudProjects.mockRejectedValueOnce(new Error('offline'));
  await expect(syncCloudProjects(true)).rejects.toThrow('offline');
  expect(await syncCloudProjects(true)).toMatchObject({ synced: ['雾', '伞匠'], failed: [] });
  expect((await listProjects()).map(({ id }) => id)).toEqual(['伞匠', '雾']);
  expect(await syncCloudProjects(true)).toMatchObject({ triggered: false });
});

test('a machine that has a work asks nobody', async () => {
  await createProject({ name: '旧书' });
  expect((await syncCloudProjects()).reason).toBe('本机已有项目，不同步');
  expect(account.listDesktopCloudProjects).not.toHaveBeenCalled();
});

test.each([
  ['正文/第一章：雾.md', true],
  ['正文/nul.md', false],
  ['正文./a', false],
  ['control.md', true],
])('on Windows, %s can be a name: %s', (path, can) => {
  expect(canBeNamed(path, 'win32')).toBe(can);
  expect(canBeNamed(path, 'linux')).toBe(true);
});

test('a chapter whose name Windows cannot take comes down under one that reads the same', async () => {
  const { platform } = process;
  Object.defineProperty(process, 'platform', { value: 'win32' });
  try {
    offer({ 雾: { 'manifest.json': manifest(), 'files/正文/第三章:谁在敲门?.md': '雾' } });
    expect(await syncCloudProjects()).toMatchObject({ synced: ['雾'] });
  } finally {
    Object.defineProperty(process, 'platform', { value: platform });
  }
  const { projectsPath } = await ensureUserWorkspace();
  expect(await readdir(join(projectsPath, '雾', '正文'))).toEqual(['第三章：谁在敲门？.md']);
});

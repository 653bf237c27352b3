import { execFileSync } from 'node:child_process';
import { existsSync } from 'node:fs';
import { cp, mkdir, readdir, readFile, rename, rm, symlink, writeFile } from 'node:fs/promises';
import { join, win32 } from 'node:path';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { writeDocuments } from '../../e2e/sampleWorks';
import { desktop } from '../desktop/port';
import { awaitDamagedRecords } from '../disk/damagedFiles';
import { ensureUserWorkspace, installDriveFolder, workspaceFolder } from './dataRoots';
import { detectFolderScene } from './folderScene';
import { createProject, ensureBookDeconProject } from './newProject';
import { answerFolderQuestion, openProjectFolder, readFolderQuestion } from './openFolder';
import { sanitizeProjectId } from './projectId';
import { readProjectIndex } from './projectIndex';
import { listProjects } from './projectList';
import {
  deleteProject,
  readProject,
  renameProject,
  takesFolderAlong,
  touchProject,
} from './projectStore';
import { projectStateRoot } from './stateRoots';

const elsewhere = () => join(desktop.app.getPath('home'), '文稿');
const indexFile = () => join(workspaceFolder(), 'projects.json');

beforeEach(async () => {
  const { workspacePath, projectsPath } = await ensureUserWorkspace();
  for (const folder of [workspacePath, projectsPath, elsewhere()]) {
    await rm(folder, { recursive: true, force: true });
  }
  await mkdir(elsewhere(), { recursive: true });
});

test.each([
  ['  My Novel!! 第一卷 ', 'my-novel-第一卷'],
  ['？！ ñ', 'project'],
  ['a'.repeat(60), 'a'.repeat(48)],
  [`${'a'.repeat(47)} b`, `${'a'.repeat(47)}-`],
  ['../..', 'project'],
])('the name %j gives the id %j', (name, id) => {
  expect(sanitizeProjectId(name)).toBe(id);
});

test.each([
  ['D:\\Apps\\a.exe', 'C:\\Users\\a', 'D:\\InkloomData'],
  ['c:\\Apps\\a.exe', 'C:\\Users\\a', null],
])('installed as %s, new data lies in %s → %s', (program, home, folder) => {
  expect(installDriveFolder(program, home, win32)).toBe(folder);
});

test('projects that ask for one name at one time get an id and a name of their own', async () => {
  const projects = await Promise.all([1, 2, 3].map(() => createProject({ name: '雾渡' })));
  expect(projects.map(({ id, name }) => [id, name])).toEqual([
    ['雾渡', '雾渡'],
    ['雾渡-2', '雾渡-2'],
    ['雾渡-3', '雾渡-3'],
  ]);
  expect((await readProjectIndex()).map(({ id }) => id)).toEqual(['雾渡-3', '雾渡-2', '雾渡']);
  const [first] = projects;
  expect(await readFile(join(first?.folderPath ?? '', 'README.md'), 'utf8')).toBe(
    '# 雾渡\n\n一个新的本地项目。\n',
  );
});

test('an id whose records still lie on the disk is taken', async () => {
  await mkdir(projectStateRoot('旧稿'), { recursive: true });
  expect((await createProject({ name: '旧稿' })).id).toBe('旧稿-2');
});

test('an empty machine gets one project, however many windows ask', async () => {
  const lists = await Promise.all([listProjects(), listProjects(), listProjects()]);
  expect(lists.map((projects) => projects.map(({ id }) => id))).toEqual(
    Array(3).fill(['未命名项目']),
  );
  expect(await readProjectIndex()).toHaveLength(1);
});

test('changes made at one time lose nothing, and a gone project stays gone', async () => {
  const [a, b] = await Promise.all(['甲', '乙'].map((name) => createProject({ name })));
  if (!a || !b) throw new Error('no projects');
  await Promise.all([
    renameProject(a.id, ' 甲稿 '),
    touchProject(a.id, { lastConversationId: 'c' }),
    touchProject(b.id),
    touchProject(a.id),
    deleteProject(b.id),
    touchProject(b.id),
  ]);
  expect(await readProject(a.id)).toMatchObject({ name: '甲稿', lastConversationId: 'c' });
  expect((await listProjects()).map(({ id }) => id)).toEqual([a.id]);
  expect(existsSync(b.folderPath)).toBe(false);
  await expect(renameProject(b.id, '乙稿')).rejects.toThrow(`Project not found: ${b.id}`);
});

test.each([
  [['00-创作总表.md'], 'short-drama'],
  [['05-剧本/EP001.md'], 'short-drama'],
  [['劇本/05.md'], 'short-drama'],
  [['第5集 雨夜.md', '人物.md'], 'short-drama'],
  [['正文/第01集.md', '大纲.md'], 'short-drama'],
  [['第01集/剧本.md'], 'short-drama'],
  [['Scripts/Episode 1.md'], 'short-drama'],
  [['脚本/01.md'], 'short-drama'],
  [['全剧剧本（终稿）.txt'], 'short-drama'],
  [['第1集大纲.md'], 'short-drama'],
  [['第一集/第一章.md'], 'novel'],
  [['步骤/Step 2.md', '素材/EP01.png'], 'novel'],
  [['正文/001.md', '05-剧本/EP001.md'], 'novel'],
  [['剧本杀/规则.md', '人物.md'], 'novel'],
  [['正文/第一章.md'], 'novel'],
  [['第一卷/第一章.md', '改编剧本/EP05.md'], 'novel'],
  [['章節/第一章.md', '05-剧本/EP001.md'], 'novel'],
  [['正文/第一章.md', '.inkloom/drama.json'], 'short-drama'],
  [[], 'novel'],
])('a folder with %j is a %s', async (paths, scene) => {
  const folder = join(elsewhere(), 'work');
  await mkdir(folder, { recursive: true });
  await writeDocuments(folder, Object.fromEntries(paths.map((path) => [path, ''])));
  expect(await detectFolderScene(folder)).toBe(scene);
});

test('a folder of the author becomes one project, whatever the way to it, and outlives it', async () => {
  const folder = join(elsewhere(), 'book');
  await mkdir(join(folder, '05-剧本'), { recursive: true });
  await symlink(folder, join(elsewhere(), 'link'));
  const choose = (path?: string) =>
    vi.fn().mockResolvedValue({ canceled: !path, filePaths: path ? [path] : [] });
  Object.assign(desktop, { dialog: { showOpenDialog: choose(folder) } });
  const project = await openProjectFolder();
  expect(project).toMatchObject({ id: 'book', scene: 'short-drama', folderPath: folder });
  expect(existsSync(join(folder, '00-创作总表.md'))).toBe(true);
  Object.assign(desktop, { dialog: { showOpenDialog: choose(join(elsewhere(), 'link')) } });
  expect(await openProjectFolder('novel')).toEqual(project);
  Object.assign(desktop, { dialog: { showOpenDialog: choose() } });
  expect(await openProjectFolder()).toBeNull();

  await deleteProject('book');
  expect(existsSync(join(folder, 'README.md'))).toBe(true);
  expect(existsSync(projectStateRoot('book'))).toBe(false);
});

describe('a chosen folder', () => {
  const open = (path: string) => {
    Object.assign(desktop, {
      dialog: { showOpenDialog: async () => ({ canceled: false, filePaths: [path] }) },
    });
    return openProjectFolder();
  };
  const place = (name: string) => join(elsewhere(), name);
  const copy = (from: string, to: string) => cp(place(from), place(to), { recursive: true });
  const move = (from: string, to: string) => rename(place(from), place(to));

  test('that was moved is the work that it was, and its copy is another', async () => {
    await mkdir(place('长夜'));
    const project = await open(place('长夜'));
    await renameProject(project?.id ?? '', '长夜将明');
    await move('长夜', '长夜二稿');
    await copy('长夜二稿', '长夜备份');
    expect((await open(place('长夜备份')))?.id).not.toBe(project?.id);
    const again = await open(place('长夜二稿'));
    expect(again).toMatchObject({ name: '长夜将明', folderPath: place('长夜二稿') });
    expect(await readProject(project?.id ?? '')).toEqual(again);
  });

  test.skipIf(process.platform === 'win32')('opens, whatever a stranger left in it', async () => {
    await mkdir(place('来稿'));
    // Nobody ever writes to it.
    execFileSync('mkfifo', [join(place('来稿'), 'README.md')]);
    expect(await open(place('来稿'))).toMatchObject({ name: '来稿' });
  });

  test('brings along the works that were moved with it', async () => {
    const ids: string[] = [];
    for (const name of ['盘/甲', '盘/乙']) {
      await mkdir(place(name), { recursive: true });
      ids.push((await open(place(name)))?.id ?? '');
    }
    await move('盘', '盘 1');
    await open(place('盘 1/甲'));
    const found = await Promise.all(ids.map(readProject));
    expect(found.map((work) => work?.folderPath)).toEqual(['盘 1/甲', '盘 1/乙'].map(place));
  });

  test('with a backup in its place is asked about, and either leads back to the work', async () => {
    await mkdir(place('长夜'));
    const { id = '' } = (await open(place('长夜'))) ?? {};
    await copy('长夜', '备份');
    await move('长夜', '旧稿');
    await move('备份', '长夜');
    const index = await readFile(indexFile(), 'utf8');
    expect(await open(place('旧稿'))).toBeNull();
    const question = { projectId: id, name: '长夜', lastPlace: place('长夜'), isGone: false };
    expect(readFolderQuestion()).toEqual(question);
    expect(await readFile(indexFile(), 'utf8')).toBe(index);
    expect(await answerFolderQuestion(id, true)).toMatchObject({ id, folderPath: place('旧稿') });
    expect(readFolderQuestion()).toBeNull();
    await expect(answerFolderQuestion(id, true)).rejects.toThrow('请重新选择文件夹');

    expect(await open(place('长夜'))).toBeNull();
    expect(await answerFolderQuestion(id, true)).toMatchObject({ id, folderPath: place('长夜') });
  });

  test('that was restored and worked on is known after it was renamed', async () => {
    await mkdir(place('长夜'));
    const { id = '' } = (await open(place('长夜'))) ?? {};
    await copy('长夜', '备份');
    await rm(place('长夜'), { recursive: true });
    await move('备份', '长夜');
    // A busy machine may take a few changes to see the new folder.
    const seesBackup = async () => {
      await touchProject(id);
      return (await readProjectIndex())[0]?.formerMark;
    };
    await expect.poll(seesBackup).toBeDefined();
    await move('长夜', '长夜三稿');
    expect(await open(place('长夜三稿'))).toMatchObject({ id, folderPath: place('长夜三稿') });
  });

  test.each(['长夜', '长夜（完结）'])(
    'on another disk, there called %s, is asked about for each lost namesake, the last used first',
    async (name) => {
      const ids: string[] = [];
      for (const disk of ['甲盘', '乙盘']) {
        await mkdir(place(`${disk}/长夜`), { recursive: true });
        ids.unshift((await open(place(`${disk}/长夜`)))?.id ?? '');
      }
      await copy('甲盘/长夜', `丙盘/${name}`);
      for (const disk of ['甲盘', '乙盘']) await move(disk, `${disk}不在`);
      const [last = '', first = ''] = ids;
      expect(await open(place(`丙盘/${name}`))).toBeNull();
      expect(readFolderQuestion()).toMatchObject({ projectId: last, isGone: true });
      expect(await answerFolderQuestion(last, false)).toBeNull();
      expect(readFolderQuestion()).toMatchObject({ projectId: first });
      const copied = await answerFolderQuestion(first, false);
      expect(ids).not.toContain(copied?.id);

      await move('甲盘不在', '甲盘');
      expect(await open(place('甲盘/长夜'))).toMatchObject({ id: first });
    },
  );
});

test('of two projects in one folder neither takes the other’s documents along', async () => {
  const outer = await createProject({ name: '长篇' });
  const chapters = join(outer.folderPath, '正文');
  const inner = await createProject({ name: '正文', folderPath: chapters });
  await deleteProject(inner.id);
  expect(existsSync(join(chapters, 'README.md'))).toBe(true);
  expect(await takesFolderAlong(outer.id)).toBe(true);

  const again = await createProject({ name: '正文', folderPath: chapters });
  expect(await takesFolderAlong(outer.id)).toBe(false);
  await deleteProject(outer.id);
  expect(existsSync(join(chapters, 'README.md'))).toBe(true);
  expect((await listProjects()).map(({ id }) => id)).toEqual([again.id]);
});

test('a folder stays where the author was told so, whatever may be removed by now', async () => {
  const { id, folderPath } = await createProject({ name: '长篇' });
  await deleteProject(id, false);
  expect([existsSync(folderPath), await readProject(id)]).toEqual([true, null]);
});

test.each(['', '[{"id": "雾', '\0\0\0', '{}'])('an index of %j hides no work', async (damage) => {
  const own = await createProject({ name: '长篇', folderPath: join(elsewhere(), '长篇') });
  const project = await createProject({ name: '雾渡' });
  await writeFile(indexFile(), damage);
  expect((await listProjects()).map(({ id }) => id)).toEqual([project.id, own.id]);
  await renameProject(project.id, '雾渡二稿');
  expect(await readProject(own.id)).toEqual(own);
  expect(await readProjectIndex()).toHaveLength(2);
  expect(await awaitDamagedRecords()).toEqual(['项目列表']);
});

test.each(['', '{"id": "长', '\0\0\0', '5'])('a record of %j hides no work', async (damage) => {
  const folderPath = join(elsewhere(), '长篇');
  await mkdir(join(folderPath, '05-剧本'), { recursive: true });
  const { id } = await createProject({ name: '长夜将明', folderPath, scene: 'short-drama' });
  const record = join(projectStateRoot(id), 'project.json');
  await writeFile(record, damage);
  expect(await listProjects()).toMatchObject([{ id, name: '长篇', scene: 'short-drama' }]);
  expect(await readFile(record, 'utf8')).toBe(damage);

  // As long as its folder is away, nobody knows what kind of work it is.
  await rename(folderPath, `${folderPath}.away`);
  await expect(renameProject(id, '长夜')).rejects.toThrow('作品文件夹不存在');
  await rename(`${folderPath}.away`, folderPath);
  await renameProject(id, '长夜');
  expect(await readProject(id)).toMatchObject({ name: '长夜', scene: 'short-drama' });
  const [kept = ''] = (await readdir(projectStateRoot(id))).filter((name) => /damaged/.test(name));
  expect(await readFile(join(projectStateRoot(id), kept), 'utf8')).toBe(damage);
  expect(await awaitDamagedRecords()).toEqual(['项目信息']);
});

test('a record that cannot be read for a moment is never written over', async () => {
  const { id } = await createProject({ name: '长篇' });
  const record = join(projectStateRoot(id), 'project.json');
  await rename(record, `${record}.away`);
  await mkdir(record);
  expect(await readProject(id)).toBeNull();
  await touchProject(id);
  await rm(record, { recursive: true });
  await rename(`${record}.away`, record);
  expect(await readProject(id)).toMatchObject({ name: '长篇' });
});

test('entries that are damaged hide no other work, and the next change leaves them out', async () => {
  const own = await createProject({ name: '长篇', folderPath: join(elsewhere(), '长篇') });
  const broken = [null, 5, {}, { id: '../x', folderPath: '/' }, { id: '残', folderPath: 5 }];
  const whole = await readProjectIndex();
  await writeFile(indexFile(), JSON.stringify([...broken, ...whole]));
  await mkdir(projectStateRoot('残'), { recursive: true });
  await writeFile(join(projectStateRoot('残'), 'project.json'), '{}');
  expect((await listProjects()).map(({ id }) => id)).toEqual([own.id]);
  await renameProject(own.id, '长篇二稿');
  expect(JSON.parse(await readFile(indexFile(), 'utf8'))).toEqual(whole);
});

test('an index that cannot be read for a moment moves no project', async () => {
  const folderPath = join(elsewhere(), '长篇');
  const project = await createProject({ name: '长篇', folderPath });
  await rename(indexFile(), `${indexFile()}.away`);
  await mkdir(indexFile());
  await expect(renameProject(project.id, '短篇')).rejects.toThrow('EISDIR');
  await touchProject(project.id);
  await rm(indexFile(), { recursive: true });
  await rename(`${indexFile()}.away`, indexFile());
  await touchProject(project.id);
  expect(await readProject(project.id)).toMatchObject({ name: '长篇', folderPath });
});

test('the container of book deconstruction can be read but is never listed', async () => {
  const container = await ensureBookDeconProject();
  expect(await readProject(container.id)).toEqual(container);
  expect((await listProjects()).map(({ id }) => id)).toEqual(['未命名项目']);
});

test.each(['', '.', '..', '../x', 'a\\b', 'a\0'])('the id %j names no project', async (id) => {
  expect(await readProject(id)).toBeNull();
});

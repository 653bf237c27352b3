/*
 * Tries out how a work is found again once its home was copied to another place. The path rules of
 * copiesOf come first, on bare strings. Then a settler meets record files made by hand, and last
 * the workbench runs in one home, the home is copied, and it runs again in the copy. The tests on
 * disk work below root, a temporary folder made anew for each test, with 旧 as the former home and
 * 新 as today's.
 */
import { cp, mkdir, mkdtemp, readdir, readFile, rm, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Desktop } from '../desktop/port';
import { writeJsonFile } from '../disk/jsonFiles';
import { copiesOf, createSettler } from './copiedHome';

const today = { home: '/home/新', projectsPath: '/home/新/数据/quenda-workspace/projects' };

// The former home is read off a record path that ends in .quenda/projects/雾渡. So /home/旧 is cut
// from /home/旧/文稿/雾渡 and the rest joined to /home/新, while 旧友 is another part than 旧 and yields
// nothing. The last case lacks that ending, so no former home is known.
test.each([
  ['/home/旧/.quenda/projects/雾渡', '/home/旧/文稿/雾渡', ['/home/新/文稿/雾渡']],
  [
    'C:\\Users\\旧\\.quenda\\projects\\雾渡',
    'C:\\Users\\旧\\AppData\\quenda-workspace\\projects\\雾渡',
    [`${today.projectsPath}/雾渡`, '/home/新/AppData/quenda-workspace/projects/雾渡'],
  ],
  [
    '/home/旧/.quenda/projects/雾渡',
    '/mnt/InkloomData/quenda-workspace/projects/雾渡',
    [`${today.projectsPath}/雾渡`],
  ],
  ['/home/旧/.quenda/projects/雾渡', '/media/盘/雾渡', []],
  ['/home/旧/.quenda/projects/雾渡', '/home/旧友/雾渡', []],
  ['/mnt/InkloomData/project-state/雾渡', '/home/旧/雾渡', []],
])('with its records in %s, the copy of %s may be %j', (stateRoot, folderPath, places) => {
  expect(copiesOf('雾渡', { folderPath, stateRoot }, today)).toEqual(places);
});

let root: string;
beforeEach(async () => {
  root = await mkdtemp(join(tmpdir(), 'inkloom-homes-'));
});
afterEach(() => rm(root, { recursive: true, force: true }));

const OLD = '2030-01-01T00:00:00.000Z';
const NEW = '2030-01-02T00:00:00.000Z';

/** A home with the record of one work, written so long after the list of works. */
async function makeHome(name: string, updatedAt: string, secondsAfterIndex = -1) {
  const quenda = join(root, name, '.quenda');
  const record = join(quenda, 'projects', '雾渡', 'project.json');
  await writeJsonFile(join(quenda, 'projects.json'), []);
  await writeJsonFile(record, { id: '雾渡', updatedAt });
  const time = 2_000_000_000;
  // Set after both writes, which would stamp the files anew. Only the distance counts: -1 is what
  // a home's own workbench leaves, as it writes the list last, and 5 stands for a record written
  // from elsewhere.
  await utimes(join(quenda, 'projects.json'), time, time);
  await utimes(record, time + secondsAfterIndex, time + secondsAfterIndex);
}

const settle = async () => {
  const home = join(root, '新');
  const usualStateRoot = (id: string) => join(home, '.quenda', 'projects', id);
  // A new settler for every call, because one settler keeps its first answer on whether the former
  // home can be reached, and a test may add that home between calls.
  const found = await createSettler({ home, usualStateRoot, projectsPath: join(root, 'data') })(
    '雾渡',
    {
      folderPath: join(root, '旧', '文稿', '雾渡'),
      stateRoot: join(root, '旧', '.quenda', 'projects', '雾渡'),
    },
  );
  return JSON.parse(JSON.stringify(found).replaceAll(root, ''));
};

test('a copied work lies in today’s home, its folder only where that was copied too', async () => {
  await makeHome('新', OLD);
  const records = { home: '/新', stateRoot: '/新/.quenda/projects/雾渡' };
  expect(await settle()).toEqual(records);
  await mkdir(join(root, '新', '文稿', '雾渡'), { recursive: true });
  expect(await settle()).toEqual({ ...records, folderPath: '/新/文稿/雾渡' });
  // Its author has gone on at the old place as well, with the workbench of that home.
  await makeHome('旧', NEW);
  // The old record is newer than the copy but a second older than the list beside it, so that
  // home's own workbench wrote it and the copy here still wins.
  expect(await settle()).toMatchObject({ folderPath: '/新/文稿/雾渡' });
});

test('a work stays that has no copy here, or that was gone on with from here', async () => {
  await makeHome('旧', NEW, 5);
  expect(await settle()).toEqual({});
  await makeHome('新', OLD);
  // The former record is a day newer and was written 5 seconds after its list, so only the home is
  // set and the work keeps its old places.
  expect(await settle()).toEqual({ home: '/新' });
});

/** The workbench as it starts in a home. */
async function startIn(home: string) {
  // Modules keep state, such as the data root that is decided once, and a second home would
  // inherit it. The port is loaded after the reset too, so the desktop goes into the instance that
  // the other modules import.
  vi.resetModules();
  const { installDesktop } = await import('../desktop/port');
  const getPath = (name: string) => (name === 'home' ? home : join(home, 'AppData', name));
  installDesktop({ app: { getAppPath: () => process.cwd(), getPath } } as unknown as Desktop);
  return {
    ...(await import('./newProject')),
    ...(await import('./projectList')),
    ...(await import('./projectStore')),
    ...(await import('./conversations')),
  };
}

async function readAll(folder: string): Promise<Record<string, string>> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const files = entries.filter((entry) => entry.isFile());
  const paths = files.map(({ parentPath, name }) => join(parentPath, name));
  return Object.fromEntries(
    await Promise.all(paths.map(async (path) => [path, await readFile(path, 'utf8')])),
  );
}

test.each(['projects.json', 'projects.copy.json'])(
  'a copied home is used by itself, also from %s',
  async (list) => {
    const [old, copied] = [join(root, '旧'), join(root, '新')];
    const first = await startIn(old);
    const folderPath = join(old, '文稿', '长夜');
    const works = [
      await first.createProject({ name: '雾渡' }),
      await first.createProject({ name: '长夜', folderPath }),
    ];
    for (const { id, name } of works)
      await first.createConversation(id, { title: `${name}的对话` });
    await cp(old, copied, { recursive: true });
    const other = ['projects.json', 'projects.copy.json'].find((name) => name !== list) ?? '';
    await rm(join(copied, '.quenda', other));
    // As older versions wrote it, which did not say where the records lie.
    const index = JSON.parse(await readFile(join(copied, '.quenda', list), 'utf8'));
    // Only the second entry loses these fields, so both kinds of entry are met in one list.
    const [last, { stateRoot: _, home: __, ...older }] = index;
    await writeJsonFile(join(copied, '.quenda', list), [last, older]);
    // Taken before the second start, so that a file which the copied home's workbench changes or
    // adds in the old home shows in the comparison at the end.
    const before = await readAll(old);

    const second = await startIn(copied);
    const found = await second.listProjects();
    expect(found.map((project) => project.folderPath).sort()).toEqual(
      works.map((project) => project.folderPath.replace(old, copied)).sort(),
    );
    for (const { id, name } of found) {
      expect(await second.listConversations(id)).toMatchObject([{ title: `${name}的对话` }]);
      await second.renameProject(id, `${name}二稿`);
      await second.createConversation(id);
    }
    expect(await readAll(old)).toEqual(before);
  },
);

test('a work is found again by the copy of a damaged list, though a host ended before that was written', async () => {
  const home = join(root, '新');
  const [list, copy] = ['projects.json', 'projects.copy.json'].map((name) =>
    join(home, '.quenda', name),
  ) as [string, string];
  const first = await startIn(home);
  await first.createProject({ name: '雾渡' });
  const before = await readFile(copy);
  const folderPath = join(home, '文稿', '长夜');
  const { id } = await first.createProject({ name: '长夜', folderPath });
  // The list now names the second work and its copy does not, as if the host had ended between the
  // two writes.
  await writeFile(copy, before);

  await (await startIn(home)).listProjects();
  // From here the copy alone can be parsed, so the start before this must have brought it up to
  // date.
  await writeFile(list, '[{');
  const found = await (await startIn(home)).listProjects();
  expect(found.find((project) => project.id === id)).toMatchObject({ folderPath });
});

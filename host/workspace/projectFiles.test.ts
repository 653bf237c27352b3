import { execFileSync } from 'node:child_process';
import { appendFileSync } from 'node:fs';
import {
  chmod,
  lstat,
  mkdir,
  readdir,
  readFile,
  rename,
  stat,
  symlink,
  truncate,
  utimes,
  writeFile,
} from 'node:fs/promises';
import { dirname, join } from 'node:path';
import sharp from 'sharp';
import { beforeEach, expect, test, vi } from 'vitest';
import { allTurns } from '../../shared/inTurn';
import type { ProjectRecord } from '../../shared/records/project';
import { readProjectInstructions } from '../agent/codex/instructions';
import { replaceDocument } from '../disk/replaceDocument';
import { draftHandlers } from '../projects/drafts';
import { readProjectFacts, recountProject } from '../projects/facts/recounts';
import { createProject } from '../projects/newProject';
import { readSkillFromDirectory } from '../skills/skillFolder';
import { copyExternalFiles } from './externalFiles';
import { followProjectFiles } from './fileChanges';
import { listFiles } from './fileListing';
import { readImageDataUrl } from './imagePreviews';
import { deleteProjectFile, readProjectFile, saveDrafts, writeProjectFile } from './projectFiles';
import { searchProjectFiles } from './projectSearch';

let project: ProjectRecord;
const at = (path: string) => join(project.folderPath, path);

async function lay(files: Record<string, string | Uint8Array>): Promise<void> {
  for (const [path, content] of Object.entries(files)) {
    await mkdir(dirname(at(path)), { recursive: true });
    await writeFile(at(path), content);
  }
}

beforeEach(async () => {
  project = await createProject({ name: '雾渡' });
});

const paths = async (...args: [string?, boolean?, boolean?]) =>
  (await listFiles(project.id, ...args)).map(({ path }) => path);

test('a listing shows what belongs to the author, folders first', async () => {
  await lay({
    '正文/第一章.md': '雾',
    '正文/卷二/第二章.md': '雾',
    '正文/卷二/10.md': '雾',
    '正文/卷二/9.md': '雾',
    '.inkloom/scene.json': '{}',
    'node_modules/a/b.md': '',
    dist: '',
  });
  await symlink(at('nowhere'), at('断链'));
  await symlink(at('.'), at('正文/回环'));
  expect(await paths()).toEqual(['正文', 'dist', 'README.md']);
  expect(await paths('', true)).toEqual(['.inkloom', '正文', 'dist', 'README.md']);
  expect(await paths('\\正文/')).toEqual(['正文/回环', '正文/卷二', '正文/第一章.md']);
  await lay({ '卷/第十章.md': '', '卷/第三章.md': '', '卷/第二章.md': '', '卷/第11章.md': '' });
  const chapters = ['第二章', '第三章', '第十章', '第11章'];
  expect(await paths('卷')).toEqual(chapters.map((name) => `卷/${name}.md`));
  await deleteProjectFile(project.id, '卷');
  expect(await paths('章纲')).toEqual([]);
  expect(await paths('.inkloom')).toEqual([]);
  expect(await paths('.inkloom', true)).toEqual(['.inkloom/scene.json']);
  expect(await paths('', false, true)).toEqual([
    '正文',
    '正文/第一章.md',
    '正文/回环',
    '正文/卷二',
    '正文/卷二/9.md',
    '正文/卷二/10.md',
    '正文/卷二/第二章.md',
    'dist',
    'README.md',
  ]);
  await rename(project.folderPath, `${project.folderPath}.away`);
  expect([await paths(), await paths('正文', true, true)]).toEqual([[], []]);
});

test('a save replaces the document whole: links, mode and neighbours stay', async () => {
  await lay({ '正文/第一章.md': '旧' });
  await chmod(at('正文/第一章.md'), 0o640);
  await symlink('正文/第一章.md', at('今天.md'));
  await writeProjectFile(project.id, '今天.md', '\uFEFF新');
  expect(await readProjectFile(project.id, '/正文\\第一章.md')).toMatchObject({
    path: '正文/第一章.md',
    content: '\uFEFF新',
  });
  expect((await lstat(at('今天.md'))).isSymbolicLink()).toBe(true);
  expect((await stat(at('正文/第一章.md'))).mode & 0o777).toBe(0o640);
  expect(await readdir(at('正文'))).toEqual(['第一章.md']);
  await Promise.all(['一', '二', '三'].map((text) => writeProjectFile(project.id, 'a.md', text)));
  expect(await readFile(at('a.md'), 'utf8')).toBe('三');
  // A file name may take all the room that a disk gives it.
  await writeProjectFile(project.id, `${'章'.repeat(84)}.md`, '长');
});

test('an editor does not write over what somebody else has written since it opened', async () => {
  await lay({ 'a.md': '旧' });
  const save = (text: string, startedFrom?: string) =>
    writeProjectFile(project.id, 'a.md', text, startedFrom);
  expect(await save('我的', '旧')).toBe(true);
  expect(await save('我的二', '旧')).toBe(false);
  expect(await save('我的', '旧')).toBe(true);
  expect(await readFile(at('a.md'), 'utf8')).toBe('我的');
  expect(await save('我的二')).toBe(true);
  await deleteProjectFile(project.id, 'a.md');
  expect(await save('我的三', '我的二')).toBe(false);
  expect(await save('我的三', '')).toBe(true);
  // A folder that was renamed meanwhile does not come back, empty.
  expect(await writeProjectFile(project.id, '正文/a.md', '我的', '旧')).toBe(false);
  expect(await readdir(project.folderPath)).toEqual(['README.md', 'a.md']);
});

test('what no page is left to save goes to its file, and never over the words of others', async () => {
  await lay({ 'a.md': '雾。', 'b.md': '雾。船来。' });
  for (const name of ['a.md', 'b.md']) {
    const draft = { kind: 'document', name, startedFrom: '雾。', text: '雾。我来。' } as const;
    await draftHandlers.keepDraft(project.id, draft);
  }
  await saveDrafts(project.id);
  const texts = ['a.md', 'b.md'].map((name) => readFile(at(name), 'utf8'));
  expect(await Promise.all(texts)).toEqual(['雾。我来。', '雾。船来。']);
  const left = await draftHandlers.readDrafts(project.id, 'document');
  expect(left.map(({ name }) => name)).toEqual(['b.md']);
});

test('a line that another program adds while a text is being written stays', async () => {
  await lay({ 'a.md': '旧' });
  const isExpected = (present?: Buffer) => String(present) === '旧';
  const lookThenAdd = (present?: Buffer) => {
    if (isExpected(present)) appendFileSync(at('a.md'), '加的');
    return isExpected(present);
  };
  expect(await replaceDocument(at('a.md'), '我的', lookThenAdd)).toBe(false);
  expect(await replaceDocument(at('a.md'), '我的', isExpected)).toBe(false);
  expect(await readFile(at('a.md'), 'utf8')).toBe('旧加的');
  expect(await readdir(project.folderPath)).toEqual(['README.md', 'a.md']);
});

test('copies that a crash left beside the manuscript go', async () => {
  const copy = '正文/.inkloom-9b2d7c1e-0000-4000-8000-000000000000.tmp';
  await lay({ [copy]: '半' });
  await paths('', false, true);
  expect(await readdir(at('正文'))).toHaveLength(1);
  await utimes(at(copy), 1, 1);
  await paths('', false, true);
  expect(await readdir(at('正文'))).toEqual([]);
});

test('a text in another encoding can be read and is not written over', async () => {
  const gbk = Buffer.from([0xce, 0xed, 0xb6, 0xc9]);
  const utf16 = Buffer.from('\uFEFF雾渡', 'utf16le');
  await lay({ '旧稿.txt': gbk, 'u.txt': utf16, 'U.txt': Buffer.from(utf16).swap16() });
  for (const path of ['旧稿.txt', 'u.txt', 'U.txt']) {
    const read = await readProjectFile(project.id, path);
    expect(read).toMatchObject({ content: '雾渡', isReadOnly: true });
  }
  await lay({
    '破.md': Buffer.concat([Buffer.from('雾渡长河'), Buffer.from('灯').subarray(0, 2)]),
  });
  expect((await readProjectFile(project.id, '破.md')).content).toBe('雾渡长河\uFFFD');
  await expect(writeProjectFile(project.id, '旧稿.txt', '雾渡')).rejects.toThrow('不是 UTF-8 编码');
  expect(await readFile(at('旧稿.txt'))).toEqual(gbk);
});

test('nothing outside the project is reached', async () => {
  const outside = join(dirname(project.folderPath), 'outside');
  await mkdir(outside, { recursive: true });
  await writeFile(join(outside, 'a.md'), '外');
  await symlink(outside, at('外面'));
  await writeFile(join(outside, 'a.png'), '外');
  const refused = /Path escapes project folder/;
  // Only the author may look behind a link, and what names a picture may be anybody's page.
  expect(await readProjectFile(project.id, '外面/a.md')).toMatchObject({ isOutside: true });
  await lay({ '图.png': '雾' });
  await symlink(at('图.png'), join(outside, '图.png'));
  // A disk is not even asked for what lies elsewhere: it may be another machine.
  for (const path of ['外面/a.png', join(outside, '图.png')]) {
    await expect(readImageDataUrl(project.id, path)).rejects.toThrow('Image path escapes');
  }
  await expect(readProjectFile(project.id, '..\\outside/a.md')).rejects.toThrow(refused);
  await expect(writeProjectFile(project.id, '../outside/a.md', '')).rejects.toThrow(refused);
  await expect(writeProjectFile(project.id, '外面/new/b.md', '')).rejects.toThrow(refused);
  await expect(deleteProjectFile(project.id, '外面/a.md')).rejects.toThrow(refused);
  for (const root of ['', '/', '.', 'a/..']) {
    await expect(deleteProjectFile(project.id, root)).rejects.toThrow('Cannot delete the project');
  }
  await deleteProjectFile(project.id, '外面');
  expect(await readdir(outside)).toEqual(['a.md', 'a.png', '图.png']);
  await expect(deleteProjectFile(project.id, '没有.md')).rejects.toThrow('已被移走或删除');
});

test.skipIf(process.platform === 'win32')(
  'what has no end is neither read nor written over',
  async () => {
    await lay({ '正文/第一章.md': '雾起了。', '.inkloom/drama.json': '{}' });
    await symlink('/dev/zero', at('.inkloom/scene.json'));
    await symlink('/dev/zero', at('正文/第二章.md'));
    // Nobody ever writes to these.
    for (const name of ['AGENTS.md', '大纲.md', 'SKILL.md']) execFileSync('mkfifo', [at(name)]);
    expect(await searchProjectFiles(project.id, '雾起')).toHaveLength(1);
    expect(await recountProject(project.id)).toMatchObject({ scope: 'full' });
    expect(await readProjectInstructions(project)).toBe('');
    expect(await readSkillFromDirectory(project.folderPath, '雾渡', 'local')).toBeUndefined();
    await expect(writeProjectFile(project.id, '大纲.md', '雾')).rejects.toThrow('Not a file');
  },
);

test('copies from outside never write over anything', async () => {
  const outside = join(dirname(project.folderPath), 'sources');
  for (const path of ['a/notes.md', 'b/notes.md', '资料/x.md']) {
    await mkdir(dirname(join(outside, path)), { recursive: true });
    await writeFile(join(outside, path), path);
  }
  await lay({ '素材/notes.md': '原' });
  const sources = ['a/notes.md', 'b/notes.md', '资料', '资料'].map((path) => join(outside, path));
  expect(await copyExternalFiles(project.id, sources, '素材')).toEqual({
    copied: ['素材/notes copy.md', '素材/notes copy 2.md', '素材/资料', '素材/资料 copy'],
  });
  expect(await readFile(at('素材/notes.md'), 'utf8')).toBe('原');
  expect(await readFile(at('素材/资料 copy/x.md'), 'utf8')).toBe('资料/x.md');
  await symlink(join(outside, 'a/notes.md'), join(outside, 'link.md'));
  await copyExternalFiles(project.id, [join(outside, 'link.md')]);
  expect((await lstat(at('link.md'))).isFile()).toBe(true);
  await expect(copyExternalFiles(project.id, ['/'])).rejects.toThrow('无法复制文件：/');
  const itself = copyExternalFiles(project.id, [project.folderPath]);
  await expect(itself).rejects.toThrow('不能复制到它自己里面');
});

test('pictures are shown, other things say why not', async () => {
  await lay({ '图/a.PNG': '雾', 'a.tiff': '', 'b.png/c': '' });
  await writeFile(at('大.jpg'), '');
  await truncate(at('大.jpg'), 26 * 1024 * 1024);
  const dataUrl = 'data:image/png;base64,6Zu+';
  expect(await readImageDataUrl(project.id, '图/a.PNG')).toBe(dataUrl);
  expect(await readImageDataUrl(project.id, at('图/a.PNG'))).toBe(dataUrl);
  for (const [path, reason] of [
    ['没有.png', 'Image not found'],
    ['/etc/x.png', 'Image path escapes'],
    ['a.tiff', 'Unsupported image type'],
    ['b.png', 'Not an image file'],
    ['大.jpg', 'Image is too large'],
  ] as const) {
    await expect(readImageDataUrl(project.id, path)).rejects.toThrow(`${reason}`);
  }
});

test('of a page with many pictures each comes as small as it has to be', async () => {
  const noise = { type: 'gaussian', mean: 120, sigma: 60 } as const;
  const create = { width: 600, height: 900, channels: 3, background: '#000', noise } as const;
  await lay({ '帧.png': await sharp({ create }).png().toBuffer() });
  const url = await readImageDataUrl(project.id, '帧.png', 60_000);
  const [type, bytes = ''] = url.split(',');
  expect(type).toBe('data:image/jpeg;base64');
  expect(Buffer.from(bytes, 'base64').length).toBeLessThanOrEqual(60_000);
});

test('what does not fit the editor is not opened', async () => {
  await lay({ '长.md': 'a'.repeat(1024 * 1024 + 1), '正文/a.md': '' });
  await expect(readProjectFile(project.id, '长.md')).rejects.toThrow('too large to open');
  await expect(readProjectFile(project.id, '正文')).rejects.toThrow('Not a file: 正文');
});

const chapter = '正文/第1章.md';
const here = (text: string) => writeProjectFile(project.id, chapter, text);
const elsewhere = (text: string) => lay({ [chapter]: text });
const byAgent = async (text: string) => {
  const files = await followProjectFiles(project);
  await elsewhere(text);
  await files.end();
};
const inVain = async (text: string) => {
  await here(text);
  await deleteProjectFile(project.id, chapter);
};
const beside = async (text: string) => {
  await writeProjectFile(project.id, '正文/第2章.md', text);
  await allTurns();
};

test.each([
  ['here', [here, here, here]],
  ['in another editor and then here', [elsewhere, here, here]],
  ['in another editor and then by the agent', [elsewhere, byAgent, here]],
  ['in another editor, and here in the next one', [elsewhere, beside, elsewhere]],
  ['and deleted again', [here, here, inVain]],
])('days of writing count where each goes on in the same chapter: %s', async (_, ways) => {
  vi.useFakeTimers({ toFake: ['Date'] });
  try {
    await utimes(at('README.md'), 0, 0);
    for (const [day, write] of ways.entries()) {
      const now = new Date(Date.UTC(2020, 0, 4 + day));
      vi.setSystemTime(now);
      await write('雾起了'.slice(0, day + 1));
      await utimes(at(chapter), now, now).catch(() => {});
    }
    await recountProject(project.id);
    await recountProject(project.id);
    expect((await readProjectFacts(project.id))?.days.streak).toBe(3);
  } finally {
    vi.useRealTimers();
  }
});

import { createWriteStream } from 'node:fs';
import { chmod, link, mkdir, mkdtemp, readdir, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { ZipFile } from 'yazl';
import { copySkillDirectory, extractSkillZip, findSkillRoot } from './copyPackage';
import { inspectSkillPackage } from './inspectPackage';
import { budget, PACKAGE_LIMITS, safePackagePath } from './packageRules';

let folder: string;
let count = 0;
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'inkloom-packages-'));
});
afterAll(() => rm(folder, { recursive: true, force: true }));

type Files = Readonly<Record<string, string | object>>;

async function write(files: Files): Promise<string> {
  const root = join(folder, `${count++}`);
  for (const [path, content] of Object.entries(files)) {
    await mkdir(dirname(join(root, path)), { recursive: true });
    const text = typeof content === 'string' ? content : JSON.stringify(content);
    await writeFile(join(root, path), text);
  }
  return root;
}

test.each([
  ['references/称呼.md', true],
  ['console.md', true],
  ['com10', true],
  [Array(20).fill('a').join('/'), true],
  [Array(21).fill('a').join('/'), false],
  ['', false],
  ['/a', false],
  ['a//b', false],
  ['a/../b', false],
  ['a\\b', false],
  ['a:b', false],
  ['a. ', false],
  ['NUL.txt', false],
  ['a/com1', false],
])('the path %j is safe: %s', (path, isSafe) => {
  if (isSafe) expect(safePackagePath(path)).toBe(path);
  else expect(() => safePackagePath(path)).toThrow('包内路径不安全或不兼容 Windows');
});

test('a package ends where it is too large', () => {
  const counted = budget();
  counted.bytes(PACKAGE_LIMITS.total);
  expect(() => counted.bytes(1)).toThrow('技能展开后的总体积超过 200 MiB。');
  for (let i = 0; i < PACKAGE_LIMITS.count; i++) counted.file(`${i}`, 0);
  expect(() => counted.file('more', 0)).toThrow('文件数量或单文件体积超限：more');
});

describe('a copy', () => {
  test('is the same package, also with programs in it, and leaves out what is of no use', async () => {
    const source = await write({
      'SKILL.md': '写作',
      'scripts/数字.sh': 'wc',
      '.env.example': '',
      '.git/config': 'x',
    });
    await chmod(join(source, 'scripts/数字.sh'), 0o775);
    const target = join(folder, `${count++}`);
    expect(await copySkillDirectory(source, target)).toEqual(['已忽略 .git']);
    await rm(join(source, '.git'), { recursive: true });
    expect(await inspectSkillPackage(target)).toEqual(await inspectSkillPackage(source));
  });

  test.each<[string, Files, ((root: string) => Promise<unknown>)?]>([
    ['不支持符号链接：.git', {}, (root) => symlink('/etc', join(root, '.git'))],
    ['不支持链接或特殊文件：', {}, (root) => link(join(root, 'SKILL.md'), join(root, 'b.md'))],
    ['重复或大小写冲突的文件：readme.md', { 'README.md': '', 'readme.md': '' }],
    ['重复或大小写冲突的文件：', { 'é.md': '', 'e\u0301.md': '' }],
    ['请移除环境配置或私钥文件后重试：a/.ENV.local', { 'a/.ENV.local': '' }],
    ['请移除环境配置或私钥文件后重试：cert.PEM', { 'cert.PEM': '' }],
    ['文件数量或单文件体积超限：big', { big: 'x'.repeat(20 * 1024 * 1024 + 1) }],
  ])('is refused with “%s”', async (message, files, change) => {
    const source = await write({ 'SKILL.md': 'x', ...files });
    await change?.(source);
    await expect(copySkillDirectory(source, join(folder, `${count++}`))).rejects.toThrow(message);
  });
});

describe('an archive', () => {
  async function extract(pack: (zip: ZipFile) => void): Promise<[string, string[]]> {
    const zip = new ZipFile();
    pack(zip);
    zip.end();
    const path = join(folder, `${count++}.zip`);
    await pipeline(zip.outputStream, createWriteStream(path));
    const target = join(folder, `${count++}`);
    await mkdir(target);
    return [target, await extractSkillZip(path, target)];
  }

  test('of another system holds the one folder that was packed', async () => {
    const [target, warnings] = await extract((zip) => {
      zip.addBuffer(Buffer.from('x'), '__MACOSX/._a');
      zip.addEmptyDirectory('空');
      zip.addBuffer(Buffer.from('x'), '技能/SKILL.md');
    });
    expect(warnings).toEqual(['已忽略 __MACOSX/._a']);
    expect(await readdir(target)).toEqual(['技能']);
    expect(await findSkillRoot(target)).toBe(join(target, '技能'));
  });

  test.each<[string, (zip: ZipFile) => void]>([
    [
      '不支持加密包、链接或特殊文件：a',
      (zip) => zip.addBuffer(Buffer.from('/etc'), 'a', { mode: 0o120777 }),
    ],
    [
      'ZIP 条目过多。',
      (zip) => {
        for (let i = 0; i < 4001; i++) zip.addEmptyDirectory(`${i}`);
      },
    ],
  ])('is refused with “%s”', async (message, pack) => {
    await expect(extract(pack)).rejects.toThrow(message);
  });
});

describe('an inspection', () => {
  test('names exactly this content', async () => {
    const root = await write({ 'SKILL.md': 'abc' });
    expect(await inspectSkillPackage(root)).toEqual({
      name: '',
      description: '',
      version: '1.0.0',
      tags: [],
      entry: 'SKILL.md',
      text: 'abc',
      files: [{ path: 'SKILL.md', size: 3 }],
      digest: '474a0c7d7daf38cc05f51004ab64031241d15ed3d5b352cce2f44eb85adc7c18',
      warnings: [],
      availability: 'ready',
      externalId: '',
      author: '',
      license: '',
    });
  });

  test('tells what will not work as the package thinks', async () => {
    const root = await write({
      'skill.json': {
        id: 'plan',
        displayName: ' 大纲 ',
        version: 'release-2',
        tags: ['纲', ' 纲 ', ''],
        model: 'x',
        dependencies: { commands: ['sh', 'no-such-tool'], env: ['NO_SUCH'], npm: [] },
      },
      'SKILL.md': [
        '---\r\nname: plan\r\ndescription: 写大纲\r\n---\r\n',
        '[表](references/%E8%A1%A8.md#a) ![图](a.png "图") [网](https://a.b) [上](#top) [夹](references)',
      ].join(''),
      'references/表.md': '',
      'scripts/a.sh': '',
    });
    expect(await inspectSkillPackage(root)).toMatchObject({
      name: '大纲',
      description: '写大纲',
      version: '1.0.0',
      tags: ['纲'],
      externalId: 'plan',
      availability: 'needs-setup',
      warnings: [
        'skill.json 与 frontmatter 存在不同值，采用 skill.json。',
        '原版本 release-2 保留作说明，内部初始版本采用 1.0.0。',
        'model 仅保留为元数据，不会修改运行权限或配置。',
        '引用文件缺失：a.png；单文件导入请改选完整技能文件夹。',
        '依赖声明 npm 尚未验证，请核对兼容性。',
        '缺少工具：no-such-tool',
        '缺少环境变量：NO_SUCH',
        '包含脚本：未执行验证；依赖声明未必完整，使用时遵循客户端工具权限。',
      ],
    });
  });

  test('misses no node where its author has none: the workbench brings one', async () => {
    const needs = { id: 'plan', dependencies: { commands: ['node', 'sh'] } };
    const root = await write({ 'skill.json': needs, 'SKILL.md': '写' });
    vi.stubEnv('PATH', '');
    const { warnings } = await inspectSkillPackage(root).finally(vi.unstubAllEnvs);
    expect(warnings).toEqual(['缺少工具：sh']);
  });

  const head = (text: string) => ({ 'SKILL.md': `---\n${text}\n---\n正文` });
  test.each<[string, Files]>([
    ['入口不存在', { 'skill.json': {} }],
    ['技能入口必须是 Markdown 文件。', { 'skill.json': { entry: 'a.txt' }, 'a.txt': 'x' }],
    ['包内路径不安全', { 'skill.json': { entry: '../a.md' } }],
    ['技能元数据必须是对象。', { 'skill.json': [] }],
    ['skill.json 格式无效', { 'skill.json': '{' }],
    ['入口超过 80,000 字符', { 'SKILL.md': 'x'.repeat(80_001) }],
    ['技能入口正文不能为空。', { 'SKILL.md': '---\na: 1\n---\n \n' }],
    ['YAML 元数据未闭合', { 'SKILL.md': '---\n---\n正文' }],
    ['技能元数据必须是对象。', head('')],
    ['YAML 元数据过于复杂或包含别名。', head('a: &x 1\nb: *x')],
    ['YAML 元数据过于复杂或包含别名。', head('['.repeat(30_000))],
    ['YAML 元数据无效：', head('a: 1\na: 2')],
    ['版本格式无效或过长。', head('version: 1.0')],
    ['标签格式无效或过长。', head('tags: [1]')],
    ['包内路径不安全', { 'SKILL.md': '[a](../b.md)' }],
    ['包内路径不安全', { 'SKILL.md': '[a](references/)', 'references/a': '' }],
    ['资源链接不能使用绝对路径', { 'SKILL.md': '[a](%2Fetc)' }],
    ['资源链接编码无效', { 'SKILL.md': '[a](%E8)' }],
    ['dependencies.files 声明了缺失文件。', head('dependencies: { files: [a.md] }')],
    ['dependencies.env 格式无效。', head('dependencies: { env: ["a b"] }')],
    ['检测到多个技能', { 'SKILL.md': 'x', 'tools/a/SKILL.md': 'x', 'tools/a/skill.json': {} }],
  ])('ends with “%s”', async (message, files) => {
    await expect(inspectSkillPackage(await write(files))).rejects.toThrow(message);
  });

  test('takes no longer for a text that is made to hold it up', async () => {
    // Not by the clock: on a busy machine others have most of the time.
    const begun = process.cpuUsage();
    await inspectSkillPackage(await write({ 'SKILL.md': '[](a '.repeat(16_000) }));
    expect(process.cpuUsage(begun).user).toBeLessThan(2_000_000);
  });
});

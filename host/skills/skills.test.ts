import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import type { ProjectRecord } from '../../shared/records/project';
import { createProject } from '../projects/newProject';
import {
  listInstalledSkillNames,
  resolveSkill,
  resolveSkillInstructions,
  resolveSkillRootById,
} from './resolveSkills';
import { getSkillConfig, setLocalSkillsPath } from './skillConfig';
import { parseSkillFrontmatter, readSkillFromDirectory } from './skillFolder';
import { listSkills } from './skillList';
import { collectSkills } from './skillSources';

let folder: string;
let project: ProjectRecord;

async function write(path: string, content: string | object): Promise<void> {
  await mkdir(dirname(join(folder, path)), { recursive: true });
  await writeFile(
    join(folder, path),
    typeof content === 'string' ? content : JSON.stringify(content),
  );
}

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'inkloom-skills-'));
  project = await createProject({ name: '雾渡' });
});
afterAll(() => rm(folder, { recursive: true, force: true }));

test.each([
  ['---\nname: "大纲"\na:b\n x : y: z \n---\n正文', { name: '大纲', a: 'b', x: 'y: z' }],
  ['---\r\nname: x\r\n---\r\n', {}],
  ['\n---\nname: x\n---\n', {}],
  ['---\nname: x', {}],
])('the head of %j', (text, expected) => {
  expect(parseSkillFrontmatter(text)).toEqual(expected);
});

describe('a skill folder', () => {
  test.each([
    [
      'a text alone',
      { 'SKILL.md': '---\nname: 大纲\nfeatured: 2\nhidden: yes\n---\n' },
      { name: '大纲', manifest: { id: '大纲', version: '0.0.0', featured: 2, hidden: undefined } },
    ],
    [
      'a text without a head',
      { 'SKILL.md': '写大纲' },
      { name: 'folder', manifest: { id: 'folder' } },
    ],
    [
      'a manifest without an id',
      { 'skill.json': { version: '1' }, 'SKILL.md': 'x' },
      { name: 'folder' },
    ],
    [
      'a manifest',
      {
        'skill.json': {
          id: 'o',
          displayName: '大纲',
          entry: 'a/b.md',
          tags: [' 纲 ', '', '纲', 1],
        },
        'a/b.md': 'x',
      },
      { name: '大纲', manifest: { id: 'o', version: '0.0.0', tags: ['纲'] } },
    ],
    ['an entry that is missing', { 'skill.json': { id: 'o' } }, undefined],
    [
      'an entry elsewhere',
      { 'skill.json': { id: 'o', entry: '../x.md' }, '../x.md': 'x' },
      undefined,
    ],
    ['nothing of use', { 'notes.md': 'x' }, undefined],
  ])('with %s', async (what, files, expected) => {
    const root = join('read', what, 'folder');
    for (const [path, content] of Object.entries(files)) await write(join(root, path), content);
    const skill = await readSkillFromDirectory(join(folder, root), 'folder', 'local');
    if (expected) expect(skill).toMatchObject(expected);
    else expect(skill).toBeUndefined();
  });
});

describe('a project with a skills folder of its own', () => {
  beforeAll(async () => {
    await write('own/a/skill.json', { id: 'outline', version: '1.0.0' });
    await write('own/a/SKILL.md', '旧');
    await write('own/b/skill.json', {
      id: 'outline',
      displayName: '大纲',
      version: '1.1.0',
      activation: { slashCommands: ['gang'] },
    });
    await write('own/b/SKILL.md', '新');
    await write('own/c/SKILL.md', '---\nname: expert-writer\n---\n自己的');
    await setLocalSkillsPath(project.id, join(folder, 'own'));
  });

  test('lists its skills beside the built-in ones, each folder under its own key', async () => {
    const skills = await listSkills(project.id);
    expect(skills.filter(({ id }) => id === 'outline')).toHaveLength(2);
    expect(
      skills
        .filter(({ id }) => id === 'expert-writer')
        .map(({ source }) => source)
        .sort(),
    ).toEqual(['local', 'system']);
    expect(new Set(skills.map(({ skillKey }) => skillKey)).size).toBe(skills.length);
    const builtIn = await listSkills();
    expect(builtIn.every(({ source }) => source === 'system')).toBe(true);
    expect([builtIn[0]?.name, builtIn.at(-1)?.name]).toEqual(['拆书', '写作专家']);
    expect(listInstalledSkillNames(await collectSkills(project))).toEqual(
      expect.arrayContaining(skills.map(({ skillKey }) => skillKey)),
    );
  });

  test.each([
    ['outline', '新'],
    ['GANG', '新'],
    ['大纲', '新'],
    ['大纲帮我写', '新'],
    ['expert-writer', '自己的'],
  ])('the name %s finds the author’s newest', async (name, text) => {
    const [instruction] = await resolveSkillInstructions([name], await collectSkills(project));
    expect(instruction?.text).toContain(text);
  });

  test('a skill with several of its names in a message is told once', async () => {
    const names = ['builtin/book-decon', 'outline', '拆书', 'book-decon'];
    const answers = await resolveSkillInstructions(names, await collectSkills(project));
    expect(answers.map(({ name }) => name)).toEqual(['拆书', expect.any(String)]);
  });

  test('a key finds exactly its skill; what is missing is told only for plain names', async () => {
    expect((await resolveSkill(project, 'builtin/expert-writer'))?.source).toBe('builtin');
    expect(await resolveSkillRootById('expert-writer')).toBe(resolve('skills/expert-writer'));
    const answers = await resolveSkillInstructions(
      ['local/none', 'nothing', 'community/x', 'user/login'],
      await collectSkills(project),
    );
    expect(answers).toMatchObject([
      { name: 'nothing', text: expect.stringContaining('no system or local SKILL.md') },
    ]);
  });

  test('a folder that cannot be there means no local skills, and is refused when it is set', async () => {
    await write('file', 'x');
    await setLocalSkillsPath(project.id, join(folder, 'drive'));
    await rm(join(folder, 'drive'), { recursive: true });
    await write('drive', 'x');
    expect((await listSkills(project.id)).every(({ source }) => source === 'system')).toBe(true);
    await expect(setLocalSkillsPath(project.id, join(folder, 'file', 'x'))).rejects.toThrow();
    expect((await getSkillConfig(project.id)).localSkillPath).toBe(join(folder, 'drive'));
  });

  test('settings lead to the project folder or home', async () => {
    const relative = await setLocalSkillsPath(project.id, 'skills');
    expect(relative.localSkillPath).toBe(join(project.folderPath, 'skills'));
    const home = await setLocalSkillsPath(project.id, ' ');
    expect(home.localSkillPath).toMatch(/\.quenda[/\\]skills$/);
    for (const copied of ['/home/旧/.quenda/skills', 'C:\\Users\\旧\\.quenda\\skills']) {
      expect(await setLocalSkillsPath(project.id, copied)).toEqual(home);
    }
    const own = await setLocalSkillsPath(project.id, '.quenda/skills');
    expect(own.localSkillPath).toBe(join(project.folderPath, '.quenda', 'skills'));
    await expect(getSkillConfig('none')).rejects.toThrow('Project not found.');
  });
});

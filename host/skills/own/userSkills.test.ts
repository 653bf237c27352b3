import { randomUUID } from 'node:crypto';
import { mkdir, readdir, readFile, rm, symlink, utimes, writeFile } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import type { ProjectRecord } from '../../../shared/records/project';
import type { UserSkillPreview } from '../../../shared/records/userSkill';
import { desktop } from '../../desktop/port';
import { createProject } from '../../projects/newProject';
import { resolveSkillInstructions, resolveSkillMetadata } from '../resolveSkills';
import { listSkills } from '../skillList';
import { collectSkills } from '../skillSources';
import { installUserSkill, removeUserSkill } from './installUserSkill';
import {
  finishSkillCreation,
  leaveSkillUnfinished,
  prepareSkillCreation,
  readCorrectedPreview,
  skillDraftContext,
} from './skillDrafts';
import { cleanupUserSkillStorage, withUserSkillsUsage } from './skillUsage';
import {
  cancelUserSkillPreview,
  readUserSkillPreview,
  stageUserSkill,
  stagingFolder,
} from './staging';
import { userSkillsRoot } from './userSkillIndex';
import { listUserSkills, readUserSkill, resolveUserSkill } from './userSkills';

const source = () => join(desktop.app.getPath('temp'), 'skill');

async function stage(text: string, more: Readonly<Record<string, string>> = {}) {
  await rm(source(), { recursive: true, force: true });
  await mkdir(source(), { recursive: true });
  const files = { 'SKILL.md': `---\nname: 大纲\n---\n${text}`, ...more };
  for (const [name, content] of Object.entries(files)) {
    await writeFile(join(source(), name), content);
  }
  return stageUserSkill(source(), 'folder');
}

const install = (preview: UserSkillPreview, change: object = {}) =>
  installUserSkill({
    token: preview.token,
    digest: preview.digest,
    name: '大纲',
    description: '分卷',
    ...change,
  });

const revisionsOf = (id: string) => readdir(join(userSkillsRoot(), 'packages', id));

beforeEach(() => rm(userSkillsRoot(), { recursive: true, force: true }));
afterEach(() => rm(source(), { recursive: true, force: true }));

describe('a skill of the author’s', () => {
  test('is previewed, installed once, updated, removed and brought back', async () => {
    const first = await stage('一');
    expect(first).toMatchObject({ name: '大纲', origin: 'import', matches: [] });
    const installed = await install(first, { name: ' 分卷大纲 ' });
    expect(installed).toMatchObject({ name: '分卷大纲', source: 'user', availability: 'ready' });
    expect(await install(first, { name: '别的' })).toEqual(installed);
    const again = await stage('一');
    expect(again.matches).toMatchObject([{ id: installed.id, identical: true, removed: false }]);
    expect(await install(again, { name: '别的' })).toEqual(installed);
    expect(await readUserSkillPreview(again.token)).toMatchObject({ installedSkill: installed });

    const updated = await install(await stage('二'), { targetId: installed.id });
    expect(updated).toMatchObject({ id: installed.id, name: '大纲' });
    expect(await revisionsOf(installed.id)).toHaveLength(1);
    expect(await readUserSkill(installed.id)).toMatchObject({
      text: expect.stringContaining('二'),
    });

    await removeUserSkill(installed.id);
    await expect(removeUserSkill(installed.id)).rejects.toThrow('技能“大纲”已移除');
    await expect(resolveUserSkill(installed.id)).rejects.toThrow('技能“大纲”已移除');
    await expect(resolveUserSkill(randomUUID())).rejects.toThrow('该用户技能已移除。');
    expect(await revisionsOf(installed.id)).toEqual([]);
    // Its name stays, for what was written with it.
    expect(await listUserSkills()).toMatchObject([
      { name: '大纲', installed: false, hidden: true, removed: true },
    ]);
    await install(await stage('三'), { targetId: installed.id });
    expect(await listUserSkills()).toMatchObject([{ id: installed.id }]);
  });

  test.each([
    [{ name: ' ' }, '请填写有效名称和描述。'],
    [{ name: '长'.repeat(101) }, '请填写有效名称和描述。'],
    [{ digest: 'x' }, '预览摘要不匹配'],
    [{ targetId: 'x' }, '更新目标不存在。'],
    [{ token: '../..' }, '预览已过期或草稿已丢失'],
  ])('is not installed with %j', async (change, message) => {
    await expect(install(await stage('一'), change)).rejects.toThrow(message);
    expect(await listUserSkills()).toEqual([]);
  });

  test('is not what was shown when its files have changed since', async () => {
    const preview = await stage('一');
    await writeFile(join(stagingFolder(preview.token), 'contents/SKILL.md'), '别的');
    await expect(install(preview)).rejects.toThrow('预览内容已变化');
    await cancelUserSkillPreview(preview.token);
    expect(await readdir(join(userSkillsRoot(), 'staging'))).toEqual([]);
  });

  test('stays as a run found it until the run ends', async () => {
    const { id } = await install(await stage('一'));
    await withUserSkillsUsage(async () => {
      const skill = await resolveUserSkill(id);
      await install(await stage('二'), { targetId: id });
      await withUserSkillsUsage(async () => {
        expect((await resolveUserSkill(id)).rootPath).not.toBe(skill.rootPath);
      });
      expect(await resolveUserSkill(id)).toBe(skill);
      expect(await readFile(skill.entryPath, 'utf8')).toContain('一');
    });
    expect(await revisionsOf(id)).toHaveLength(1);
  });

  test('tells what it lacks, and is not used without it', async () => {
    const needy = { 'skill.json': '{"dependencies":{"env":["SKILL_TEST_KEY"]}}' };
    const { id } = await install(await stage('一', needy));
    expect(await listUserSkills()).toMatchObject([{ availability: 'needs-setup' }]);
    await expect(resolveUserSkill(id)).rejects.toThrow(
      '技能“大纲”不可用：缺少环境变量：SKILL_TEST_KEY',
    );
    process.env.SKILL_TEST_KEY = 'x';
    expect(await listUserSkills()).toMatchObject([{ availability: 'ready' }]);
    delete process.env.SKILL_TEST_KEY;
    const [revision = ''] = await revisionsOf(id);
    await rm(join(userSkillsRoot(), 'packages', id, revision, 'SKILL.md'));
    expect(await listUserSkills()).toMatchObject([{ id, availability: 'invalid' }]);
  });

  test('is meant by its name where its author types it, and nowhere else', async () => {
    await install(await stage('一'), { name: '写作专家' });
    const installed = await collectSkills();
    const [typed] = await resolveSkillInstructions(['写作专家改第一场'], installed);
    expect(typed?.text).toContain('一');
    const [offered] = await resolveSkillMetadata(['写作专家'], installed);
    expect(offered?.path).toBe(resolve('skills/expert-writer/SKILL.md'));
  });

  test('two installed at once are both there', async () => {
    const previews = [await stage('一'), await stage('二'), await stage('三')];
    await Promise.all(previews.map((preview) => install(preview)));
    expect(await listUserSkills()).toHaveLength(3);
  });

  test('is never lost to damaged records, which stop no other skill', async () => {
    const preview = await stage('一');
    const { id } = await install(preview);
    const index = join(userSkillsRoot(), 'installed.json');
    await writeFile(index, '{"schemaVersion":2}');
    expect((await listSkills()).length).toBeGreaterThan(0);
    await expect(install(await stage('二'))).rejects.toThrow('用户技能索引损坏');
    await expect(cleanupUserSkillStorage()).rejects.toThrow('用户技能索引损坏');
    expect(await readFile(index, 'utf8')).toBe('{"schemaVersion":2}');
    expect(await revisionsOf(id)).toHaveLength(1);
  });

  test('previews that nobody came back to are forgotten after a day', async () => {
    const [old, recent] = [await stage('一'), await stage('二')];
    for (const [{ token }, hours] of [
      [old, 25],
      [recent, 23],
    ] as const) {
      const then = Date.now() / 1000 - hours * 3600;
      await utimes(stagingFolder(token), then, then);
    }
    await cleanupUserSkillStorage();
    expect(await readdir(join(userSkillsRoot(), 'staging'))).toEqual([recent.token]);
  });
});

describe('a skill that the agent writes', () => {
  let project: ProjectRecord;
  beforeEach(async () => {
    project = await createProject({ name: `雾渡${Math.random()}` });
  });
  const prepare = (runId: string, isRequested = false, conversationId = 'c') =>
    prepareSkillCreation({ project, conversationId, runId }, isRequested);
  const begin = async (runId: string) => {
    const draft = await prepare(runId, true);
    if (!draft) throw new Error('No draft.');
    return draft;
  };
  const finish = async (runId: string, text: string, isCancelled = () => false) => {
    const draft = await begin(runId);
    await writeFile(join(draft.output, 'SKILL.md'), text);
    return finishSkillCreation(draft, runId, isCancelled);
  };

  test('belongs to its conversation, and only its latest form can be installed', async () => {
    expect(await prepare('0')).toBeUndefined();
    const draft = await begin('1');
    expect(await finishSkillCreation(draft, '1', () => false)).toEqual({ draftId: draft.id });
    const { token = '' } = (await finish('2', '一')) ?? {};
    expect(await prepare('3', false, 'another')).toBeUndefined();
    expect(await prepare('a run that fails')).toMatchObject({ id: draft.id });
    const preview = await readUserSkillPreview(token);
    const second = await readUserSkillPreview((await finish('4', '二又二'))?.token ?? '');
    await expect(install(preview)).rejects.toThrow('这份草稿已有新修订，请使用最新结果。');

    const skill = await install(second);
    expect(skill.userOrigin).toBe('conversation');
    const chapter = await begin('a chapter');
    expect(chapter).toMatchObject({ installedId: skill.id });
    expect(await finishSkillCreation(chapter, 'a chapter', () => false)).toBeUndefined();
    expect((await readUserSkillPreview(second.token)).installedSkill?.id).toBe(skill.id);
    expect(skillDraftContext(chapter)).toContain('已经安装');
    await removeUserSkill(skill.id);
    const regretted = skillDraftContext(await begin('a regret'));
    expect(regretted).toContain('移除了');
    expect(regretted).not.toContain('已经安装');
    const third = await readUserSkillPreview((await finish('5', '三'))?.token ?? '');
    expect(third.targetId).toBe(skill.id);
    await cancelUserSkillPreview(third.token);
    expect((await install(third, { targetId: third.targetId })).id).toBe(skill.id);
  });

  test('is installed with what its author has corrected in the draft', async () => {
    const { token = '', draftId = '' } = (await finish('1', '一')) ?? {};
    const skillText = join(project.folderPath, 'skill-drafts', draftId, 'SKILL.md');
    await writeFile(skillText, '一，改过');
    const { id } = await install(await readCorrectedPreview(token));
    expect((await readUserSkill(id)).text).toBe('一，改过');
    const chapter = await begin('a chapter');
    expect(chapter.isInstalled).toBe(true);
    expect(await finishSkillCreation(chapter, 'a chapter', () => false)).toBeUndefined();
    await writeFile(skillText, '一，又改过');
    expect((await begin('another skill')).isInstalled).toBe(false);
    const corrected = await readCorrectedPreview(token);
    expect(corrected).toMatchObject({ text: '一，又改过', installedSkill: undefined });
    await install(corrected, { targetId: id });
    expect((await readUserSkill(id)).text).toBe('一，又改过');
    expect((await readCorrectedPreview(token)).installedSkill?.id).toBe(id);
  });

  test('of another name stands beside the first, which its author may still replace', async () => {
    const drafted = async (runId: string, name: string) =>
      readUserSkillPreview((await finish(runId, `---\nname: ${name}\n---\n一`))?.token ?? '');
    const first = await install(await drafted('1', '方言'), { name: '方言' });
    const second = await drafted('2', '起名');
    expect(second.matches).toMatchObject([{ id: first.id }]);
    await install(second, { name: '起名' });
    expect(await listUserSkills()).toMatchObject([{ name: '方言' }, { name: '起名' }]);
    const context = skillDraftContext(await begin('a chapter'));
    expect(context).toContain('- 方言：');
    expect(context).not.toContain('- 起名：');
    const third = await drafted('3', '方言');
    expect(third).toMatchObject({ targetId: first.id, matches: [{ name: '方言' }, {}] });

    // Its author, and rules that run every day, call it by the name that it was given.
    await install(third, { name: '水乡话', targetId: first.id });
    for (const runId of ['4', '5']) {
      const update = await drafted(runId, '方言');
      expect(update).toMatchObject({ name: '水乡话', targetId: first.id, warnings: [] });
      await install(update, { name: update.name, targetId: first.id });
    }
  });

  test('updates the skill of its author that it was made from', async () => {
    const imported = await install(await stage('每章最后留一个问题。'), { name: '章尾钩子' });
    const draft = await begin('1');
    expect(skillDraftContext(draft)).toContain(`- 章尾钩子：${imported.path}`);
    const { token = '' } =
      (await finish('2', '---\nname: 章尾钩子\n---\n每章最后留一个问题。\n二')) ?? {};
    const update = await readUserSkillPreview(token);
    expect(update).toMatchObject({ targetId: imported.id, matches: [{ name: '章尾钩子' }] });
    await install(update, { name: update.name, targetId: update.targetId });
    expect(await listUserSkills()).toMatchObject([{ id: imported.id, name: '章尾钩子' }]);
    expect(skillDraftContext(await begin('3'))).not.toContain('章尾钩子');
    // The draft is no longer what its author has installed.
    const newer = await install(await stage('三'), { name: '章尾钩子', targetId: imported.id });
    expect(skillDraftContext(await begin('4'))).toContain(`- 章尾钩子：${newer.path}`);
  });

  test('does not take the place of another one that only has its name', async () => {
    const data = '---\nname: 章尾钩子\ndescription: 让读者等下一章\n---\n';
    const other = await install(await stage('', { 'SKILL.md': `${data}每章最后留一个问题。` }), {
      name: '章尾钩子',
    });
    const drafted = async (runId: string, text: string) => {
      const { token = '' } = (await finish(runId, data + text)) ?? {};
      return (await readUserSkillPreview(token)).targetId;
    };
    expect(await drafted('1', '最后一句只写声音，不写人。')).toBeUndefined();
    expect(await drafted('2', '每章最后留一个问题。\n不写梦。')).toBe(other.id);
  });

  test('knows what was corrected in the folder that it would replace, as a file does', async () => {
    const { id, path } = await install(
      await readUserSkillPreview((await finish('1', '一'))?.token ?? ''),
    );
    // As macOS does in whatever is opened.
    await writeFile(join(path, '.DS_Store'), '');
    expect((await stage('别的')).editedIds).toEqual([]);
    // What no package may hold.
    await writeFile(join(path, '.env'), '');
    expect((await stage('别的')).editedIds).toEqual([id]);
    await rm(join(path, '.env'));
    await writeFile(join(path, 'SKILL.md'), '一，在文件夹里改过');
    const { editedIds } = await readUserSkillPreview((await finish('2', '二'))?.token ?? '');
    expect(editedIds).toEqual([id]);
    const original = await stage('', { 'SKILL.md': '一' });
    expect(original).toMatchObject({ editedIds: [id], matches: [{ id, identical: false }] });
    expect((await readUserSkill((await install(original)).id)).text).toBe('一');
  });

  test('is not what a stopped run has left of it', async () => {
    const { token = '' } = (await finish('1', '一')) ?? {};
    const draft = await begin('2');
    await writeFile(join(draft.output, 'SKILL.md'), '一半');
    await leaveSkillUnfinished(draft);
    expect((await readCorrectedPreview(token)).text).toBe('一');
  });

  test('is told of, not handed over, when it is no skill or the run was stopped', async () => {
    expect(await finish('1', '---\n')).toMatchObject({
      error: expect.stringContaining('YAML 元数据未闭合'),
    });
    const unrelated = await begin('unrelated');
    expect(await finishSkillCreation(unrelated, 'unrelated', () => false)).toBeUndefined();
    expect(await finish('2', '一', () => true)).toMatchObject({
      error: '生成已取消或已有更新的运行。',
    });
    const draft = await begin('3');
    await begin('4');
    expect(await finishSkillCreation(draft, '3', () => false)).toMatchObject({
      error: '生成结果已过期，请查看最新一轮对话。',
    });
    await rm(draft.output, { recursive: true });
    await symlink('/tmp', draft.output);
    await expect(prepare('5')).rejects.toThrow('技能草稿目录不能是链接或普通文件。');
  });

  test('a damaged draft stops no other', async () => {
    const damaged = join(userSkillsRoot(), 'drafts', 'a'.repeat(36));
    await mkdir(damaged, { recursive: true });
    expect(await prepare('1')).toBeUndefined();
    expect(await begin('1')).toMatchObject({ runId: '1' });
  });
});

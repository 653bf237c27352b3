import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { beforeAll, describe, expect, test, vi } from 'vitest';
import type { LocalExpertInput } from '../../shared/records/expert';
import { normalizeAgentRunInput } from '../agent/run/runInput';
import { desktop } from '../desktop/port';
import { awaitDamagedRecords } from '../disk/damagedFiles';
import { createProject } from '../projects/newProject';
import { setLocalSkillsPath } from '../skills/skillConfig';
import { listSkills } from '../skills/skillList';
import {
  deleteLocalExpert,
  listLocalExperts,
  resolveLocalExpertInput,
  saveLocalExpert,
} from './localExperts';
import { listOfficialExperts, normalizeExperts } from './officialExperts';

describe('the service’s experts', () => {
  test.each([
    [
      { name: ' 编辑 ', id: 12 },
      { id: '编辑', name: '编辑', enabled: false, promptMode: 'append' },
    ],
    [{ name: 'a', skill_name: 's' }, { skillNames: ['s'] }],
    [{ name: 'a', skill_names: ['s', ' s ', ''], skillName: 'x' }, { skillNames: ['s'] }],
    [
      { name: 'a', sort_order: '3', is_enabled: 1 },
      { sortOrder: 3, enabled: true },
    ],
    [
      { name: 'a', samplePrompts: ['1', '2', '3', '4', '5', '6'] },
      { samplePrompts: ['1', '2', '3', '4', '5'] },
    ],
  ])('%j', (record, expected) => {
    expect(normalizeExperts({ experts: [record, { name: ' ' }, null] })).toMatchObject([expected]);
  });

  test('stand in their order; those without one count as the first', () => {
    const records = [{ name: '丙', sortOrder: 2 }, { name: 'b' }, { name: 'a', sortOrder: 0 }];
    expect(normalizeExperts(records).map(({ name }) => name)).toEqual(['a', 'b', '丙']);
  });

  test.each([
    ['is away', () => Promise.reject(new Error('fetch failed'))],
    ['refuses', async () => new Response('{}', { status: 500 })],
    ['names nobody', async () => new Response('{"experts":[{}]}')],
  ])('give way to the built-in one when it %s', async (_what, answer) => {
    vi.stubGlobal('fetch', answer);
    expect(await listOfficialExperts()).toMatchObject([
      { id: 'expert-writer', origin: 'official' },
    ]);
    vi.unstubAllGlobals();
  });
});

test('the service’s experts stay known while it is away', async () => {
  vi.stubGlobal(
    'fetch',
    async () => new Response('{"experts":[{"id":"drama","name":"短剧编剧"}]}'),
  );
  await listOfficialExperts();
  vi.stubGlobal('fetch', async () => new Response('{}', { status: 503 }));
  expect(await listOfficialExperts()).toMatchObject([{ id: 'drama' }]);
  vi.unstubAllGlobals();
});

describe('an expert of the author’s', () => {
  let projectId: string;
  beforeAll(async () => {
    projectId = (await createProject({ name: '雾渡' })).id;
  });
  const skill = (id: string) => ({ skillKey: `builtin/${id}`, lastKnownName: id });
  const editor: LocalExpertInput = {
    name: ' 编辑 ',
    systemPrompt: ' 挑错 ',
    skillBindings: [skill('expert-writer')],
  };
  const save = (change: object = {}, id?: string) =>
    saveLocalExpert(projectId, { ...editor, ...change }, id);

  test('is saved, changed in its place at the end, used, and deleted once', async () => {
    const first = await save();
    const second = await save({ name: '助手' });
    expect(first).toMatchObject({
      name: '编辑',
      description: '',
      skillNames: ['builtin/expert-writer'],
    });
    const changed = await save({ description: '严格' }, first.id);
    expect(changed).toMatchObject({ id: first.id, createdAt: first.createdAt });
    expect((await listLocalExperts()).map(({ id }) => id)).toEqual([second.id, first.id]);

    const message = normalizeAgentRunInput({
      projectId,
      instruction: '写',
      skillNames: ['other'],
      localExpertId: first.id,
    });
    expect(await resolveLocalExpertInput(message)).toMatchObject({
      input: {
        expertSystemPrompt: '挑错',
        skillNames: ['builtin/expert-writer', 'other'],
        allowedSkillNames: ['builtin/expert-writer'],
      },
      missing: [],
    });
    await deleteLocalExpert(first.id);
    await expect(deleteLocalExpert(first.id)).rejects.toThrow('该本地专家已不存在。');
    await expect(resolveLocalExpertInput(message)).rejects.toThrow('该本地专家已删除');
  });

  test('keeps a skill that has gone, and works without it', async () => {
    const folder = desktop.app.getPath('temp');
    await mkdir(join(folder, '推敲'), { recursive: true });
    await writeFile(join(folder, '推敲', 'SKILL.md'), '推敲每一句。');
    await setLocalSkillsPath(projectId, folder);
    const own = (await listSkills(projectId)).find(({ source }) => source === 'local');
    const skillBindings = [{ skillKey: own?.skillKey, lastKnownName: '推敲' }];
    const expert = await save({ skillBindings });
    await rm(folder, { recursive: true });

    expect(await save({ skillBindings }, expert.id)).toMatchObject({ skillBindings });
    await expect(save({ skillBindings })).rejects.toThrow('只能新增当前可用的 Skill');
    const message = normalizeAgentRunInput({
      projectId,
      instruction: '写',
      localExpertId: expert.id,
    });
    expect(await resolveLocalExpertInput(message)).toMatchObject({
      input: { skillNames: [], allowedSkillNames: [] },
      missing: ['推敲'],
    });
  });

  test('is saved beside damaged records, and never over those of a newer version', async () => {
    const file = join(desktop.app.getPath('userData'), 'experts', 'local-experts.json');
    await writeFile(file, '{"schemaVersion": 1, "exp');
    const { id } = await save();
    expect(await listLocalExperts()).toMatchObject([{ id }]);
    expect(await awaitDamagedRecords()).toEqual(['我的专家']);
    const newer = '{"schemaVersion":2,"experts":[]}';
    await writeFile(file, newer);
    await expect(save()).rejects.toThrow('本地专家记录格式无效。');
    expect(await readFile(file, 'utf8')).toBe(newer);
    await rm(file);
  });

  test.each([
    [{ name: ' ' }, '名称无效或超过长度限制。'],
    [{ name: ` ${'a'.repeat(100)}` }, '名称无效或超过长度限制。'],
    [{ description: 5 }, '描述无效或超过长度限制。'],
    [{ systemPrompt: '' }, '系统提示词无效或超过长度限制。'],
    [{ skillBindings: Array(16).fill(skill('expert-writer')) }, '最多选择 15 个技能。'],
    [{ skillBindings: [{}] }, 'Skill 引用无效或超过长度限制。'],
    [{ skillBindings: [skill('a.b')] }, 'Skill 引用无效或重复。'],
    [{ skillBindings: [skill('expert-writer'), skill('expert-writer')] }, 'Skill 引用无效或重复。'],
    [{ skillBindings: [skill('gone')] }, '只能新增当前可用的 Skill，请先安装。'],
  ])('is refused with %j', async (change, message) => {
    await expect(save(change)).rejects.toThrow(message);
  });
});

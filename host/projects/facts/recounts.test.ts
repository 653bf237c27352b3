import { mkdir, readdir, readFile, rename, rm, utimes, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import type { ProjectRecord, ProjectScene } from '../../../shared/records/project';
import { writeProjectFile } from '../../workspace/projectFiles';
import { getProjectScene } from '../archive/sceneFile';
import { createProject } from '../newProject';
import { deleteProject } from '../projectStore';
import { projectStateRoot } from '../stateRoots';
import { dailySnapshotPath } from './dailySnapshot';
import { readProjectFacts, recountProject } from './recounts';

/** Else midnight in China may come between what was done today and its count. */
const stopClock = () => vi.useFakeTimers({ toFake: ['Date'] });
afterEach(() => vi.useRealTimers());

type Documents = Readonly<Record<string, string>>;

/** A work whose documents were last changed at the given time. */
async function writeWork(
  documents: Documents,
  { scene = 'novel' as ProjectScene, at = new Date() } = {},
): Promise<ProjectRecord> {
  const project = await createProject({ name: '雾渡三十六夜', scene });
  // A new project begins with a document of its own.
  await utimes(join(project.folderPath, 'README.md'), at, at);
  await change(project, documents, at);
  return project;
}

async function change(project: ProjectRecord, documents: Documents, at = new Date()) {
  for (const [path, text] of Object.entries(documents)) {
    const target = join(project.folderPath, path);
    await mkdir(dirname(target), { recursive: true });
    await writeFile(target, text);
    await utimes(target, at, at);
  }
}

async function writeRun(project: ProjectRecord, runId: string, summary: object) {
  const folder = join(projectStateRoot(project.id), 'runs', runId);
  await mkdir(folder, { recursive: true });
  await writeFile(
    join(folder, 'input.json'),
    JSON.stringify({ input: { instruction: '写第一章', model: ' 标准 ' } }),
  );
  await writeFile(join(folder, 'summary.json'), JSON.stringify({ runId, ...summary }));
}

test('counts that overlap leave the newest numbers, and a new work has none of a deleted one', async () => {
  const project = await writeWork({ '正文/第1章.md': '一二三' });
  await recountProject(project.id);
  await change(project, { '正文/第1章.md': '一二三四五' });
  await Promise.all([recountProject(project.id), recountProject(project.id, 'incremental')]);
  expect((await readProjectFacts(project.id))?.words.total).toBe(5);

  await deleteProject(project.id);
  const next = await writeWork({ '正文/第1章.md': '一' });
  expect(next.id).toBe(project.id);
  expect((await readProjectFacts(next.id))?.words.total).toBe(1);
});

test.each(['novel', 'short-drama'] as const)(
  'a %s whose disk is away keeps its numbers',
  async (scene) => {
    const project = await writeWork({ '剧本/第1章.md': '一二三' }, { scene });
    await recountProject(project.id);
    await rename(project.folderPath, `${project.folderPath}.away`);
    await recountProject(project.id);
    await recountProject(project.id, 'incremental');
    expect((await readProjectFacts(project.id))?.words.total).toBe(3);
  },
);

test('a manuscript in the encodings of old editors is counted by its characters', async () => {
  const project = await writeWork({});
  const gbk = Buffer.from([0xce, 0xed, 0xb6, 0xc9, 0xa1, 0xa3]);
  const utf16 = Buffer.from('\uFEFF雾散了。\r\n', 'utf16le');
  await writeFile(join(project.folderPath, '第1章.txt'), gbk);
  await writeFile(join(project.folderPath, '第2章.txt'), utf16);
  await recountProject(project.id);
  expect((await readProjectFacts(project.id))?.words.total).toBe(7);
});

test('a novel is counted by its documents, its state and its runs', async () => {
  stopClock();
  const project = await writeWork({
    '正文/第1章 渡口.md': '# 渡口\n他推开门。',
    '正文/第2章.md': '雾起了。',
    '人物库/闻苇.md': '闻苇，女。',
    '状态.md': 'book_name: 雾渡三十六夜\nphase: 连载 # 手记\nstage: 第一卷\n',
    '.inkloom/scene.json': '{"targets":{"chapters":36}}',
    '草稿/图.png': 'x',
    '审稿/第2章-给小周.md': '',
  });
  await writeRun(project, 'run-1', {
    startedAt: new Date().toISOString(),
    failed: false,
    changedFiles: 2,
    wordsDelta: 13,
    durationMs: 900,
  });
  const facts = await readProjectFacts(project.id);
  expect(facts).toMatchObject({
    schemaVersion: 5,
    template: 'novel',
    chapters: { count: 2, target: 36 },
    runs: { count: 1 },
    days: { streak: 1, longestStreak: 1, active: 1 },
    today: { runs: 1, wordsDelta: 13, durationMs: 900, idleRuns: 0, models: ['标准'] },
    phase: { value: '连载', stage: '第一卷' },
    cycle: { nextChapter: 'ch003' },
    changes: [{ kind: 'ai', text: '写第一章' }],
  });
  expect(facts?.words.today).toBe(12);
  expect(facts?.words.total).toBe(12 + '{"targets":{"chapters":36}}'.length);
  expect(facts?.stages.map(({ statusText }) => statusText)).toEqual([
    '',
    '',
    '人物文档 1 份',
    '',
    '章节 2 章',
  ]);
  expect(facts?.todos.map(({ label }) => label)).toContain('剧情大纲：还缺卷纲与章纲');
  expect(await readProjectFacts('nobody')).toBeNull();
  await expect(recountProject('nobody')).rejects.toThrow('Project not found: nobody');
});

test('the milestones of an old novel leave room for what the agent has written', async () => {
  // In China the next day has begun, and milestones bear its date.
  stopClock().setSystemTime('2027-01-01T19:00:00Z');
  const project = await writeWork({ '正文/第1章.md': '雾'.repeat(600_000) });
  await writeRun(project, 'run-1', {
    startedAt: new Date().toISOString(),
    failed: false,
    changedFiles: 3,
    wordsDelta: 900,
  });
  const facts = await readProjectFacts(project.id);
  expect(facts?.recentOutputs).toEqual(['写第一章 | 2027-01-02']);
});

test('an incremental recount renews the runs and leaves the words', async () => {
  stopClock();
  const project = await writeWork({ '正文/第1章.md': '一二三' });
  expect((await recountProject(project.id, 'incremental')).scope).toBe('full');
  await change(project, { '正文/第1章.md': '一二三四五' });
  await writeRun(project, 'run-1', {
    startedAt: new Date().toISOString(),
    failed: true,
    changedFiles: 0,
    wordsDelta: 0,
  });
  expect((await recountProject(project.id, 'incremental')).scope).toBe('incremental');
  const facts = await readProjectFacts(project.id);
  expect([facts?.words.total, facts?.runs.count, facts?.today.idleRuns]).toEqual([3, 1, 1]);
  expect((await recountProject(project.id, 'whatever')).scope).toBe('full');
  expect((await readProjectFacts(project.id))?.words.total).toBe(5);
});

test('days, streaks and milestones live on after midnight, a pause and a clock set back', async () => {
  stopClock();
  const at = (time: string) => vi.setSystemTime(new Date(time));
  const count = async () => {
    await recountProject(project.id);
    const facts = await readProjectFacts(project.id);
    const words = facts?.heatmap.filter((day) => day.words > 0).map((day) => [day.date, day.words]);
    return { streak: facts?.days.streak, words };
  };
  at('2026-05-01T15:50:00Z');
  const chapters = Array.from({ length: 50 }, (_, i) => [`正文/第${i + 1}章.md`, '字'] as const);
  const project = await writeWork(Object.fromEntries(chapters));
  expect(await count()).toEqual({ streak: 1, words: [['2026-05-01', 50]] });

  at('2026-05-01T16:10:00Z');
  await change(project, { '正文/第1章.md': '两字' });
  expect(await count()).toEqual({
    streak: 2,
    words: [
      ['2026-05-01', 50],
      ['2026-05-02', 2],
    ],
  });

  // A day on which the numbers were only looked at is no day of work.
  at('2026-05-03T04:00:00Z');
  expect((await count()).streak).toBe(2);

  // Nothing since: the streak ends with the last day of writing, until writing goes on.
  at('2026-05-05T04:00:00Z');
  await change(project, { '正文/第2章.md': '三个字' });
  expect((await count()).streak).toBe(1);
  at('2026-05-02T04:00:00Z');
  const setBack = await count();
  expect(setBack.streak).toBe(2);
  expect(setBack.words).toContainEqual(['2026-05-05', 3]);
  expect((await readProjectFacts(project.id))?.milestones).toEqual([
    { id: 'chapters:满 50 章', kind: 'chapters', label: '满 50 章', at: '2026-05-01' },
  ]);
});

test('an old novel keeps its days when all of its chapters are changed', async () => {
  stopClock().setSystemTime('2026-05-04T04:00:00Z');
  const project = await writeWork({});
  for (const day of [1, 2, 3]) {
    const at = new Date(Date.UTC(2026, 4, day));
    await change(project, { [`正文/第${day}章.md`]: '阿蛮' }, at);
  }
  // What its author has collected before is no part of it.
  await change(project, { '资料/地方志.txt': '渡口旧名白沙。' }, new Date(Date.UTC(2016, 4, 4)));
  const days = async () => {
    await recountProject(project.id);
    const facts = await readProjectFacts(project.id);
    return [facts?.days.streak, facts?.developmentDays.alternates.map((other) => other.days)];
  };
  expect(await days()).toEqual([4, [4]]);
  await change(project, {
    '正文/第1章.md': '阿满',
    '正文/第2章.md': '阿满',
    '正文/第3章.md': '阿满',
  });
  expect(await days()).toEqual([4, [4]]);
});

test('a history that cannot be read is never written over', async () => {
  const project = await writeWork({ '正文/第1章.md': '一' });
  await recountProject(project.id);
  const path = dailySnapshotPath(project.id);
  await writeFile(path, '{"days": [');
  await recountProject(project.id);
  const kept = (await readdir(dirname(path))).find((name) => name.includes('damaged'));
  expect(await readFile(join(dirname(path), kept ?? ''), 'utf8')).toBe('{"days": [');

  await rm(path);
  await mkdir(path);
  await expect(recountProject(project.id)).rejects.toThrow();
});

test('a drama that cannot be counted does not pass for one without numbers', async () => {
  const project = await writeWork({}, { scene: 'short-drama' });
  vi.spyOn(Date.prototype, 'toISOString').mockImplementationOnce(() => {
    throw new Error('数不出来');
  });
  await expect(readProjectFacts(project.id)).rejects.toThrow('数不出来');
});

test('a short drama is counted by the roles of its files', async () => {
  stopClock();
  const project = await writeWork(
    {
      '05-剧本/EP001.md': '△ 门开了\n林夏：你来了。',
      '05-剧本/ep2.md': '陈默：嗯。',
      '06-镜头意图表/EP001.md': '| 镜号 | 画面 |\n|---|---|\n| SH01 | 门 |',
      '07-审稿/EP001-审稿.md': '结论：不通过',
      '资料/剧本参考.pdf.txt': '从不读取',
    },
    { scene: 'short-drama' },
  );
  await writeRun(project, 'run-1', {
    startedAt: new Date(Date.now() - 40 * 24 * 60 * 60 * 1000).toISOString(),
    failed: false,
    changedFiles: 1,
    wordsDelta: 0,
  });
  const facts = await readProjectFacts(project.id);
  expect(facts?.heatmap.filter(({ runs }) => runs > 0)).toHaveLength(1);
  expect(facts).toMatchObject({
    template: 'short-drama',
    chapters: { count: 2 },
    days: { active: 1, streak: 1 },
    drama: { scripted: 2, shots: 1, reviewed: 1, dialogueChars: 6, deliveryTotal: 5 },
  });
  expect(facts?.stages.map(({ statusText }) => statusText)).toEqual([
    '0 份',
    '0 份',
    '0 个事件',
    '0 份',
    '2 集 · 1 镜',
    '审 1 · 交 0/5',
  ]);
  expect(await recountProject(project.id, 'incremental')).toMatchObject({ scope: 'full' });
  expect((await getProjectScene(project.id)).label).toBe('短剧剧本');
});

test('a drama keeps the days of an episode that is written for days', async () => {
  stopClock();
  const project = await writeWork({}, { scene: 'short-drama', at: new Date(Date.UTC(2026, 4, 4)) });
  for (const day of [4, 5, 6]) {
    const at = new Date(Date.UTC(2026, 4, day));
    vi.setSystemTime(at);
    const text = '林夏：你来了。'.repeat(day);
    await writeProjectFile(project.id, '05-剧本/EP001.md', text);
    await change(project, { '05-剧本/EP001.md': text }, at);
  }
  await recountProject(project.id);
  expect((await readProjectFacts(project.id))?.days).toMatchObject({ streak: 3, active: 3 });
});

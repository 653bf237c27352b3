import { mkdir, mkdtemp, readdir, readFile, rm, stat, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { ProjectRecord } from '../../shared/records/project';
import type { AgentRunInput, RunArtifact } from '../../shared/records/run';
import { activeAgentRuns, registerRun } from '../agent/activeRuns';
import { readReferenceSummaries } from '../agent/prompts/references';
import type { RunStartOptions } from '../agent/run/startAgentRun';
import type { Page } from '../channels';
import { bookDeconFolder } from '../projects/stateRoots';
import { bookHandlers, deconstructionHandlers } from './handlers';
import { scanBatchProgress } from './progress';
import { recoverBooks } from './recovery';
import { interruptRuns } from './runEnd';

/** Stands in for the agent program: tests say what it writes and how it ends. */
interface Agent {
  readonly input: AgentRunInput;
  /** What an agent asks that only now begins. */
  readonly isCancelled?: () => boolean;
  end(events?: RunArtifact['events']): void;
  fail(message: string): void;
}
const agents = vi.hoisted(() => new Map<string, unknown>()) as Map<string, Agent>;
vi.mock('../agent/run/startAgentRun', () => ({
  startAgentRun: (input: AgentRunInput, _page: undefined, options: RunStartOptions) => {
    const runId = input.clientRunId as string;
    const { stop } = registerRun({ runId, projectId: input.projectId, parentRunId: undefined });
    return new Promise((resolve, reject) => {
      stop.signal.addEventListener('abort', () => reject(new Error(`Run cancelled: ${runId}`)));
      agents.set(runId, {
        input,
        isCancelled: options.isCancelled,
        end: (events = []) => resolve({ events }),
        fail: (message) => reject(new Error(message)),
      });
    }).finally(() => activeAgentRuns.delete(runId));
  },
}));

const books = { ...bookHandlers, ...deconstructionHandlers };
const BOOK = '雾渡';
let folder: string;
let bookRoot: string;

async function write(path: string, content: string | object): Promise<void> {
  const file = join(bookRoot, path);
  await mkdir(dirname(file), { recursive: true });
  await writeFile(file, typeof content === 'string' ? content : JSON.stringify(content));
}

const imported = async (bookName: string) => {
  const jobs = (await books.listImportJobs()).filter((job) => job.bookName === bookName);
  return jobs.every(({ stage }) => stage === 'done' || stage === 'failed');
};

async function importBook(bookName: string, names: readonly string[]): Promise<void> {
  const filePaths = names.map((name) => join(folder, name));
  await books.startBookImport({ bookName, filePaths }, { isDestroyed: () => true } as Page);
  await vi.waitFor(async () => expect(await imported(bookName)).toBe(true));
}

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'inkloom-run-'));
  for (const [name, from] of [
    ['一.txt', 1],
    ['二.txt', 61],
    ['三.txt', 91],
  ] as const) {
    const count = name === '一.txt' ? 60 : 30;
    const text = Array.from({ length: count }, (_, i) => `第${from + i}章 灯\n雾散了${from + i}。`);
    await writeFile(join(folder, name), text.join('\n'));
  }
  bookRoot = join(await books.bookLibraryRoot(), BOOK);
  await importBook(BOOK, ['一.txt', '二.txt']);
});
afterAll(() => rm(folder, { recursive: true, force: true }));

async function start(from: number, to: number, more: object = {}) {
  const { runId } = await books.startBookDeconstruction({
    bookName: BOOK,
    configJson: JSON.stringify({ scope: { type: 'chapters', from, to }, ...more }),
    filePaths: [join(bookRoot, '原文', '一.txt')],
    skillNames: [],
  });
  return { runId, agent: agents.get(runId) as Agent };
}

const finishBatch = (versionDir: string, from: number, to: number, status = 'passed') =>
  write(`${versionDir}/_temp/batches/${from}.批次完成标志.json`, {
    batchId: `B_${from}`,
    status,
    chaptersCovered: [from, to],
  });

async function writeResults(versionDir: string): Promise<void> {
  const modules = ['剧情库', '角色与势力库', '力量与战斗', '世界观', '赛道特色', '文风DNA'];
  const files = [...modules.map((name) => `${name}/索引.md`), '爽点.md', '索引.md', '立项/a.md'];
  for (const name of files) await write(`${versionDir}/${name}`, '雾');
}

const stateOf = async (runId: string) => {
  const runs = await books.listDeconstructions(BOOK);
  return runs.find((run) => run.runId === runId);
};
const ended = (runId: string, phase: string) =>
  vi.waitFor(async () => expect((await stateOf(runId))?.phase).toBe(phase));
const openChapters = async () =>
  (await books.syncLedger(BOOK))?.deconstruction.uncoveredRanges.map(({ from, to }) => [from, to]);

test('a run is told what to do, followed batch by batch, and completed when its agent ends', async () => {
  const { runId, agent } = await start(1, 60, {
    speed: 'detailed',
    focus: ['世界观', '别的', '世界观'],
    qualityOverride: true,
  });
  const configPath = join(bookRoot, '.deconstruction', runId, '拆解配置.json');
  expect(agent.input).toMatchObject({
    projectId: '__book-decon__',
    clientRunId: runId,
    skillNames: ['book-decon'],
    outputKind: 'deconstruction',
  });
  // Every request pays for what is attached: the texts are named, and read chapter by chapter.
  const { references } = agent.input;
  expect(references.map(({ path, label }) => path ?? label)).toEqual([
    configPath,
    join(bookRoot, '原文', '一.txt'),
  ]);
  const attached = await readReferenceSummaries({ references }, { id: '' } as ProjectRecord);
  expect(attached).toContain('"taskId": "V1"');
  expect(attached).not.toContain('雾散了');
  expect(agent.input.instruction.split('\n').slice(0, 5)).toEqual([
    '根据拆书配置，对《雾渡》进行深度拆解。',
    '拆解重点：世界观、世界观',
    '覆盖章节范围：第 1 到 60 章',
    '处理档位：deep（预计 3 批）',
    '',
  ]);
  expect(agent.input.instruction).toContain('【本次为强制拆解】');
  expect(JSON.parse(await readFile(configPath, 'utf8'))).toMatchObject({
    taskId: 'V1',
    referenceBookId: BOOK,
    assetIds: ['一'],
    outputRoot: bookRoot,
  });
  await expect(importBook(BOOK, ['一.txt'])).rejects.toThrow('正在拆解');
  await expect(books.cleanBookSource(BOOK)).rejects.toThrow('正在拆解');

  const active = activeAgentRuns.get(runId);
  if (active) active.spent = { from: 0, workedMs: 9, waitedMs: 0 };
  await finishBatch('V1-ch001-060', 1, 20);
  await write('V1-ch001-060/_temp/batches/笔记.json', { note: 1 });
  // What other runs have written is none of its business.
  await finishBatch('V10-ch001-060', 1, 20);
  expect(await books.listActiveDeconstructions()).toMatchObject([
    { runId, bookTitle: BOOK, taskId: 'V1', completedBatches: 1, totalBatches: 3, progress: 28 },
  ]);
  expect(active?.spent).toBeUndefined();
  const statusFile = join(bookRoot, '.deconstruction', runId, 'status.json');
  await utimes(statusFile, 1, 1);
  await scanBatchProgress(runId);
  // Nothing new was found, and nothing written.
  expect((await stat(statusFile)).mtimeMs).toBe(1000);

  await finishBatch('V1-ch001-060', 21, 40, 'partial');
  await writeResults('V1-ch001-060');
  expect(await scanBatchProgress(runId)).toMatchObject({ phase: 'running', stage: 'done' });
  agent.end([{ type: 'warning', message: '慢了一点', at: '' }]);
  await ended(runId, 'completed');
  expect(await books.getDeconstructionStatus(runId)).toMatchObject({
    warnings: ['慢了一点'],
    gate: { passed: 1, partial: 1, failed: 0, blockedBatchIds: ['B_21'] },
  });
  expect(await openChapters()).toEqual([[21, 90]]);
  expect(await stateOf(runId)).toMatchObject({
    versionDir: 'V1-ch001-060',
    artifactLocation: join(bookRoot, 'V1-ch001-060'),
    sourceLocation: join(bookRoot, '原文'),
  });
  await rm(join(bookRoot, 'V10-ch001-060'), { recursive: true });
});

test('analysed chapters keep their places', async () => {
  const copies = ['一.txt', '二.txt'].map((name) => join(bookRoot, '原文', name));
  const upload = (filePaths: readonly string[]) =>
    books.startBookImport({ bookName: BOOK, filePaths }, { isDestroyed: () => true } as Page);
  const refusal = '已经有 1 次拆解成品';
  await expect(books.inspectBookSource(BOOK)).rejects.toThrow(refusal);
  await expect(upload([join(folder, '二.txt')])).rejects.toThrow(refusal);
  await expect(upload([...copies].reverse())).rejects.toThrow(refusal);
  await expect(upload([join(folder, '没有.txt')])).rejects.toThrow('文件不存在');
  // Nobody has read the second volume yet, and the author's own file is the first one.
  await importBook(BOOK, ['一.txt', '二.txt', '三.txt']);
  expect((await books.listBooks()).find(({ bookName }) => bookName === BOOK)?.chapterCount).toBe(
    120,
  );
});

test('every other end tells its reason, and covers nothing', async () => {
  const empty = await start(61, 90);
  await write(join('../.container/runs', empty.runId, 'response.md'), '## 停止\n\n**边界** 不清。');
  empty.agent.end();
  await ended(empty.runId, 'failed');
  expect((await stateOf(empty.runId))?.error).toBe(
    '本次运行结束时没有产出可用成品（0/1 批通过，停在L1 事实层）。拆解说明：停止 边界 不清。',
  );

  const broken = await start(61, 120);
  expect(await openChapters()).toEqual([[21, 60]]);
  await finishBatch('V3-ch061-120', 61, 90);
  await finishBatch('V3-ch061-120', 91, 120, 'failed');
  await write(join('../.container/runs', broken.runId, 'failure.json'), {
    failureReason: '账户余额不足',
  });
  broken.agent.fail('HTTP 402');
  await ended(broken.runId, 'failed');
  expect((await stateOf(broken.runId))?.error).toBe('账户余额不足');
  expect(await openChapters()).toEqual([[21, 120]]);

  const stopped = await start(91, 120);
  expect(stopped.agent.isCancelled?.()).toBe(false);
  expect(await books.cancelDeconstruction(stopped.runId)).toBe(true);
  expect(stopped.agent.isCancelled?.()).toBe(true);
  await ended(stopped.runId, 'cancelled');
  expect(await stateOf(stopped.runId)).not.toHaveProperty('error');
  expect(await books.cancelDeconstruction(stopped.runId)).toBe(false);
  expect(await books.cancelDeconstruction('none')).toBe(false);
});

test('a run that lost its host is interrupted', async () => {
  const runId = '00000000-0000-4000-8000-000000000000';
  const status = { runId, phase: 'running', totalBatches: 2, completedBatches: 1, outputDir: '' };
  const configPath = join(bookRoot, '.deconstruction', runId, '拆解配置.json');
  await write(`.deconstruction/${runId}/status.json`, status);
  await write(`.deconstruction/${runId}/input.json`, { configPath });
  await write(`.deconstruction/${runId}/拆解配置.json`, {
    taskId: 'V9',
    scope: { from: 91, to: 120 },
  });
  await finishBatch('V9-ch091-120', 91, 100);
  // Its last file was written in the last moment, and nobody has noted it.
  const whole = runId.replace('4', '5');
  const wholeConfig = `.deconstruction/${whole}/拆解配置.json`;
  await write(`.deconstruction/${whole}/status.json`, { ...status, runId: whole, stage: 'l2' });
  await write(`.deconstruction/${whole}/input.json`, { configPath: join(bookRoot, wholeConfig) });
  await write(wholeConfig, { taskId: 'V8' });
  await writeResults('V8-ch001-030');
  await recoverBooks();
  expect(await stateOf(whole)).toMatchObject({ phase: 'completed', stage: 'done' });
  expect(await books.deleteDeconstruction(BOOK, whole)).toBe(true);
  expect(await stateOf(runId)).toMatchObject({ phase: 'running', interrupted: true });
  expect(await books.listActiveDeconstructions()).toEqual([]);
  expect(await openChapters()).toEqual([[21, 120]]);
  const ledger = await books.readBookLedger(BOOK);
  expect(ledger?.deconstruction.runs.find((run) => run.runId === runId)?.warnings).toEqual([
    '应用重启后这次运行已中断，进度停在 1/2 批，需要重新开始。',
  ]);
});

test('a run that ends with the workbench has not failed', async () => {
  const { runId, agent } = await start(101, 120);
  interruptRuns();
  agent.fail('Run cancelled');
  await vi.waitFor(() => expect(activeAgentRuns.size).toBe(0));
  // The end is told in two turns of the book: a last look at the results, and the verdict.
  for (let turn = 0; turn < 2; turn++) await books.syncLedger(BOOK);
  const state = await stateOf(runId);
  expect(state).toMatchObject({ phase: 'running', interrupted: true });
  expect(state).not.toHaveProperty('error');
  expect(await books.deleteDeconstruction(BOOK, runId)).toBe(true);
});

test('a run takes over the batches that others have read, as long as the chapters are the same', async () => {
  const read = async (versionDir: string, batchId: string, from: number, to: number) => {
    const path = `${versionDir}/_temp/batches/${batchId}`;
    await write(`${path}.md`, `# ${batchId}\n\n灯灭在第${from}章。`);
    const flag = { batchId, status: 'passed', chaptersCovered: [from, to] };
    await write(`${path}.批次完成标志.json`, flag);
  };
  const taken = async (runId: string) => {
    const { versionDir = '', completedBatches } = (await stateOf(runId)) ?? {};
    const names = await readdir(join(bookRoot, versionDir, '_temp/batches')).catch(() => []);
    expect(names).toHaveLength((completedBatches ?? 0) * 2);
    return names.filter((name) => name.endsWith('.md')).sort();
  };
  const stop = async ({ runId }: { runId: string }) => {
    await books.cancelDeconstruction(runId);
    return runId;
  };
  const first = await start(1, 120);
  await read('V10-ch001-120', 'B2_ch031-060', 31, 60);
  await read('V10-ch001-120', 'B3_ch061-090', 61, 90);
  await finishBatch('V10-ch001-120', 91, 120);
  await stop(first);

  const again = await start(31, 120);
  expect(await taken(await stop(again))).toEqual(['B1_ch031-060.md', 'B2_ch061-090.md']);
  const archive = join(bookRoot, 'V11-ch031-120/_temp/batches/B1_ch031-060.md');
  expect(await readFile(archive, 'utf8')).toBe('# B1_ch031-060\n\n灯灭在第31章。');
  expect(await taken(await stop(await start(31, 120, { speed: 'detailed' })))).toEqual([]);
  // Who reads quickly is well served by what was read closely.
  await read('V12-ch031-120', 'B4_ch091-110', 91, 110);
  expect(await taken(await stop(await start(91, 120)))).toEqual(['B1_ch091-110.md']);
  const ledger = await books.readBookLedger(BOOK);
  expect(ledger?.deconstruction.readBatches.filter(({ from }) => from === 91)).toEqual([
    { from: 91, to: 110, processingProfile: 'deep' },
  ]);
  expect(await taken(await stop(await start(40, 90)))).toEqual(['B2_ch061-090.md']);

  // A new split moves nothing but the chapters behind a change.
  await writeFile(join(folder, '四.txt'), '第121章 灯\n雾散了121。\n第122章 灯\n雾散了122。');
  const second = await readFile(join(folder, '二.txt'), 'utf8');
  await writeFile(join(folder, '二.txt'), second.replace('雾散了70', '雾又散了70'));
  await importBook(BOOK, ['一.txt', '二.txt', '三.txt', '四.txt']);
  expect(await taken(await stop(await start(1, 122)))).toEqual([
    'B2_ch031-060.md',
    'B4_ch091-110.md',
  ]);
  for (const { runId, taskId = '' } of await books.listDeconstructions(BOOK)) {
    if (Number(taskId.slice(1)) >= 10) await books.deleteDeconstruction(BOOK, runId);
  }
});

test('a run goes on with the results of one that broke off, where its task is the same', async () => {
  const name = '停';
  const root = join(await books.bookLibraryRoot(), name);
  await importBook(name, ['三.txt']);
  const lay = async (path: string, text: string) => {
    await mkdir(dirname(join(root, path)), { recursive: true });
    await writeFile(join(root, path), text);
  };
  const begin = async (...focus: readonly string[]) => {
    const scope = { type: 'chapters', from: 1, to: 30 };
    const configJson = JSON.stringify({ scope, focus });
    const task = { bookName: name, configJson, filePaths: [], skillNames: [] };
    return (await books.startBookDeconstruction(task)).runId;
  };
  const taken = (version: string) =>
    readFile(join(root, `${version}-ch001-030/世界观/总纲.md`), 'utf8').catch(() => undefined);

  const first = await begin('世界观', '力量体系');
  await lay('V1-ch001-030/世界观/总纲.md', '雾');
  await lay('V1-ch001-030/索引.md', '雾');
  await books.cancelDeconstruction(first);
  // It had not read the whole book.
  await books.cancelDeconstruction(await begin('世界观', '力量体系'));
  expect(await taken('V2')).toBeUndefined();

  const batch = 'V2-ch001-030/_temp/batches/B1_ch001-030';
  const flag = { batchId: 'B1_ch001-030', status: 'passed', chaptersCovered: [1, 30] };
  await lay(`${batch}.md`, '灯');
  await lay(`${batch}.批次完成标志.json`, JSON.stringify(flag));
  await lay('V2-ch001-030/世界观/总纲.md', '雾散了');
  await books.cancelDeconstruction(await begin('剧情结构'));
  expect(await taken('V3')).toBeUndefined();
  // Its author has clicked on the same two in another order.
  const last = await begin('力量体系', '世界观');
  expect(await taken('V4')).toBe('雾散了');
  expect(await readdir(join(root, 'V4-ch001-030'))).not.toContain('索引.md');

  // Whoever starts a finished one again wants it written anew.
  const modules = ['剧情库', '角色与势力库', '力量与战斗', '赛道特色', '文风DNA', '立项'];
  const others = ['爽点.md', '索引.md', ...modules.map((module) => `${module}/索引.md`)];
  for (const path of others) await lay(`V4-ch001-030/${path}`, '雾');
  (agents.get(last) as Agent).end();
  await vi.waitFor(async () =>
    expect((await books.getDeconstructionStatus(last))?.phase).toBe('completed'),
  );
  await books.cancelDeconstruction(await begin('力量体系', '世界观'));
  expect(await taken('V5')).toBeUndefined();
});

test('what was read stays read where its chapters get other numbers', async () => {
  const name = '移';
  const root = join(await books.bookLibraryRoot(), name);
  const startAndStop = async (to: number) => {
    const configJson = JSON.stringify({ scope: { type: 'chapters', from: 1, to } });
    const task = { bookName: name, configJson, filePaths: [], skillNames: [] };
    await books.cancelDeconstruction((await books.startBookDeconstruction(task)).runId);
  };
  const readBatches = async () => (await books.readBookLedger(name))?.deconstruction.readBatches;

  await importBook(name, ['三.txt']);
  await startAndStop(30);
  const batch = join(root, 'V1-ch001-030/_temp/batches/B1_ch001-030');
  await mkdir(dirname(batch), { recursive: true });
  await writeFile(`${batch}.md`, '# B1_ch001-030\n\n灯灭在ch002，又在ch003–030亮了。');
  const flag = { batchId: 'B1_ch001-030', status: 'passed', chaptersCovered: [1, 30] };
  await writeFile(`${batch}.批次完成标志.json`, JSON.stringify(flag));

  // Another volume comes before it.
  await importBook(name, ['一.txt', '三.txt']);
  expect(await readBatches()).toMatchObject([{ from: 61, to: 90 }]);
  const [run] = (await books.readBookLedger(name))?.deconstruction.runs ?? [];
  expect(run).toMatchObject({ scope: { from: 61, to: 90 }, formerScope: { from: 1, to: 30 } });
  await startAndStop(90);
  expect(await readFile(join(root, 'V2-ch001-090/_temp/batches/B3_ch061-090.md'), 'utf8')).toBe(
    '# B3_ch061-090\n\n灯灭在ch062，又在ch063–090亮了。',
  );

  // For the second run these are the numbers that it began with.
  await importBook(name, ['三.txt', '一.txt']);
  expect(await readBatches()).toMatchObject([{ from: 1, to: 30 }]);
});

test('deleting stops who is at work, and takes results that are nobody else’s', async () => {
  const { runId, agent } = await start(101, 120);
  await write('V10-ch101-120/索引.md', '雾');
  expect(await books.deleteDeconstruction(BOOK, runId)).toBe(true);
  expect(activeAgentRuns.has(runId)).toBe(false);
  expect(await readdir(bookRoot)).not.toContain('V10-ch101-120');
  expect(await stateOf(runId)).toBeUndefined();
  agent.end();
  expect(await books.deleteDeconstruction(BOOK, runId)).toBe(true);
  expect(await books.deleteDeconstruction(BOOK, '.')).toBe(false);
  expect((await books.listDeconstructions(BOOK)).length).toBe(5);

  // Stopped a moment ago, but still writing.
  const late = await start(101, 120);
  await books.cancelDeconstruction(late.runId);
  await ended(late.runId, 'cancelled');
  registerRun({ runId: late.runId, projectId: '', parentRunId: undefined });
  const deleting = books.deleteDeconstruction(BOOK, late.runId);
  await books.syncLedger(BOOK);
  await write('V10-ch101-120/索引.md', '雾');
  activeAgentRuns.delete(late.runId);
  expect(await deleting).toBe(true);
  expect(await readdir(bookRoot)).not.toContain('V10-ch101-120');

  await start(101, 120);
  expect(await books.deleteBook(BOOK)).toBe(true);
  expect(activeAgentRuns.size).toBe(0);
  expect(await readdir(dirname(bookRoot))).not.toContain(BOOK);
  expect(await readdir(bookDeconFolder())).toContain('project.json');
});

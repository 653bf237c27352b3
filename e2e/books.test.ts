import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { runCommand, teachModel, waitFor } from './conversation';
import { signIn } from './signIn';
import { killHost, startWorkbench, until, type Workbench } from './workbench';

const userData = mkdtempSync(join(tmpdir(), 'inkloom-window-'));
const options = { userData, env: { INKLOOM_SERVICE_CONTROL: '1' } };
const BOOK = '雾渡 Vol.1';
let workbench: Workbench;

afterAll(async () => {
  await workbench?.stop();
  rmSync(userData, { recursive: true, force: true, maxRetries: 10 });
});

const startRun = (from: number, to: number) =>
  workbench.page.evaluate(
    async ([bookName, scope]) => {
      const book = (await window.quenda?.listBooks())?.find((one) => one.bookName === bookName);
      const started = await window.quenda?.startBookDeconstruction({
        bookName,
        configJson: JSON.stringify({ scope }),
        filePaths: book?.assets.flatMap(({ filePath }) => filePath ?? []) ?? [],
        skillNames: ['book-decon'],
      });
      return started?.runId ?? '';
    },
    [BOOK, { type: 'chapters', from, to }] as const,
  );

const runOf = (runId: string) =>
  workbench.page.evaluate(
    async ([bookName, id]) =>
      (await window.quenda?.listDeconstructions(bookName))?.find((run) => run.runId === id),
    [BOOK, runId] as const,
  );
const uncovered = () =>
  workbench.page.evaluate(
    async (name) => (await window.quenda?.readBookLedger(name))?.deconstruction.uncoveredRanges,
    BOOK,
  );

const script = (lines: readonly string[]) =>
  runCommand(
    `node <<'END'\nconst { mkdirSync, writeFileSync } = require('fs');\n${lines.join('\n')}\nEND`,
  );

/** What one batch leaves, as the skill wants it. */
const batch = (results: string, from: number) => {
  const folder = `${results}/_temp/batches`;
  const flag = { batchId: `B_${from}`, status: 'passed', chaptersCovered: [from, from + 29] };
  return script([
    `mkdirSync('${folder}', { recursive: true });`,
    `writeFileSync('${folder}/${from}.md', '# ${from}\\n\\n灯灭了。');`,
    `writeFileSync('${folder}/${from}.批次完成标志.json', '${JSON.stringify(flag)}');`,
  ]);
};

const handOut = (...batches: readonly number[]) => ({
  name: 'mcp__inkloom__quenda_subagent_run',
  arguments: {
    tasks: batches.map((from) => ({
      idempotencyKey: `${from}`,
      title: `第 ${from} 章起`,
      instruction: `只做第 ${from} 章起的一批。`,
      purpose: 'implementation',
    })),
  },
});

test('a book is taken apart batch by batch, and goes on behind what a crash has left', async () => {
  const files = [1, 31, 61].map((from) => {
    const lines = Array.from(
      { length: 30 },
      (_, i) => `第${from + i}章 灯\n雾散了，他看见第${from + i}盏灯。`,
    );
    const path = join(userData, `${from}.txt`);
    writeFileSync(path, lines.join('\n'));
    return path;
  });
  workbench = await startWorkbench(options);
  await signIn(workbench);
  const last = await workbench.page.evaluate(
    async ([filePaths, bookName]) => {
      const end = new Promise((resolve) => {
        window.quenda?.onBookImportProgress((progress) => {
          if (progress.percent === 100 || progress.error) resolve(progress);
        });
      });
      await window.quenda?.startBookImport({ filePaths, bookName });
      return end;
    },
    [files, BOOK] as const,
  );
  expect(last).toMatchObject({ stage: 'done', doneAssets: 3 });
  const root = join(userData, 'quenda-workspace', 'book-deconstruction', BOOK);

  const practice = await startRun(1, 90);
  const practised = await until('the end of the practice', async () => {
    const run = await runOf(practice);
    return run?.phase === 'failed' ? run : undefined;
  });
  expect(practised.error).toContain('0/3 批通过，停在L1 事实层）。拆解说明：现在没有连接语言模型');

  await teachModel(workbench, '根据拆书配置', [{ tools: [handOut(1, 31, 61)] }]);
  const first = join(root, 'V2-ch001-090');
  for (const from of [1, 31]) {
    await teachModel(workbench, `只做第 ${from} 章起`, [{ tools: [batch(first, from)] }]);
  }
  await teachModel(workbench, '只做第 61 章起', waitFor('sleep 600'));
  const interrupted = await startRun(1, 90);
  await until('the second batch', async () => (await runOf(interrupted))?.completedBatches === 2);
  killHost(userData);
  await workbench.stop();

  workbench = await startWorkbench(options);
  await workbench.page.locator('.side-account').waitFor();
  await until('the recovery', async () => (await runOf(interrupted))?.interrupted);
  expect(await uncovered()).toEqual([{ from: 1, to: 90 }]);

  const second = join(root, 'V3-ch001-090');
  const results = ['剧情库', '角色与势力库', '力量与战斗', '世界观', '赛道特色', '文风DNA', '立项'];
  const texts = [...results.map((name) => `${name}/雾.md`), '爽点.md', '索引.md'];
  await teachModel(workbench, '根据拆书配置', [
    { tools: [handOut(61)] },
    {
      tools: [
        script([
          `for (const name of ${JSON.stringify(results)}) mkdirSync('${second}/' + name);`,
          `for (const name of ${JSON.stringify(texts)}) writeFileSync('${second}/' + name, '# 雾');`,
        ]),
      ],
    },
    { text: '拆完了。' },
  ]);
  // The helpers' messages hold the order as well: what was taught last is found first.
  await teachModel(workbench, '只做第 61 章起', [{ tools: [batch(second, 61)] }]);
  const finished = await startRun(1, 90);
  expect((await runOf(finished))?.completedBatches).toBe(2);
  await until('the end', async () => (await runOf(finished))?.phase !== 'running');
  expect(await runOf(finished)).toMatchObject({
    phase: 'completed',
    stage: 'done',
    versionDir: 'V3-ch001-090',
    gate: { passed: 3 },
  });
  expect(await uncovered()).toEqual([]);
});

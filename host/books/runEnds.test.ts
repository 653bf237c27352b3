import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { recordStatusKind } from '../../pages/book-deconstruction/model/artifacts';
import { runOutcome } from '../../pages/book-deconstruction/model/outcomeTexts';
import { deconstructionProgress } from '../../shared/bookDeconstructionProgress';
import type { DeconstructionStatus } from '../../shared/records/deconstruction';
import { syncLedger } from './ledger';
import { bookRootPath } from './library';
import { readProgress } from './progress';

const CHAPTERS = 223;
const BATCH = 30;
const MODULES = ['剧情库', '角色与势力库', '力量与战斗', '世界观', '赛道特色', '文风DNA'];
const ALL = [...MODULES.map((name) => `${name}/索引.md`), '立项/a.md', '爽点.md', '索引.md'];
const FLAGS = { p: 'passed', f: 'failed', h: 'partial', m: 'passed', l: 'passed' } as const;

let count = 0;
let bookRoot: string;

async function write(path: string, content: string | object): Promise<void> {
  const file = join(bookRoot, path);
  await mkdir(dirname(file), { recursive: true });
  await writeFile(file, typeof content === 'string' ? content : JSON.stringify(content));
}

const chapterNo = (number: number) => String(number).padStart(3, '0');

/**
 * A book of eight batches and what a run has left in it: a letter for each batch, "-" for no flag. Some
 * passed ones note more chapters than they had, or less.
 */
async function leave(
  batches: string,
  files: readonly string[],
  text: string,
  end: Partial<DeconstructionStatus>,
): Promise<void> {
  const scope = { type: 'chapters', from: 1, to: CHAPTERS };
  const folder = 'V1-ch001-223';
  for (const [index, letter] of [...batches].entries()) {
    if (letter === '-') continue;
    const from = index * BATCH + 1;
    const to = Math.min(CHAPTERS, from + BATCH - 1);
    const noted = { m: [1, CHAPTERS], l: [from, to - 1] }[letter];
    await write(`${folder}/_temp/batches/${index}.批次完成标志.json`, {
      batchId: `B${index + 1}_ch${chapterNo(from)}-${chapterNo(to)}`,
      status: FLAGS[letter as keyof typeof FLAGS],
      chaptersCovered: noted ?? [from, to],
    });
  }
  for (const file of files) await write(`${folder}/${file}`, text);
  const { scanned } = await readProgress(bookRoot, folder);
  const configPath = join(bookRoot, '.deconstruction/r/拆解配置.json');
  await write('.deconstruction/r/拆解配置.json', { taskId: 'V1', scope });
  await write('.deconstruction/r/input.json', { configPath });
  await write('.deconstruction/r/status.json', { runId: 'r', totalBatches: 8, ...scanned, ...end });
}

const none = [[1, CHAPTERS]];

test.each<
  [
    what: string,
    left: readonly [batches: string, files: readonly string[], text?: string],
    end: Partial<DeconstructionStatus>,
    open: readonly (readonly number[])[],
    verdict: readonly [label: string, kind: string],
    percent: number,
  ]
>([
  ['reads', ['ppp-----', []], { phase: 'running' }, [], ['进行中', 'run'], 32],
  ['has read all', ['pppppppp', []], { phase: 'running' }, [], ['进行中', 'run'], 85],
  ['writes', ['pppppppp', ALL.slice(0, 3)], { phase: 'running' }, [], ['进行中', 'run'], 85],
  ['is through', ['pppppppp', ALL], { phase: 'completed' }, [], ['已完成', 'ok'], 100],
  [
    'lost a batch',
    ['p-pppppp', ALL],
    { phase: 'completed' },
    [[31, 60]],
    ['部分完成', 'part'],
    100,
  ],
  [
    'failed at one',
    ['ppfppppp', ALL],
    { phase: 'completed' },
    [[61, 90]],
    ['部分完成', 'part'],
    100,
  ],
  [
    'read one badly',
    ['ppppppph', ALL],
    { phase: 'completed' },
    [[211, 223]],
    ['部分完成', 'part'],
    100,
  ],
  [
    'says too much',
    ['m-------', ALL],
    { phase: 'completed' },
    [[31, 223]],
    ['部分完成', 'part'],
    100,
  ],
  [
    'read less than it was given',
    ['plpppppp', ALL],
    { phase: 'completed' },
    [[31, 60]],
    ['部分完成', 'part'],
    100,
  ],
  ['read nothing', ['--------', ALL], { phase: 'completed' }, none, ['部分完成', 'part'], 100],
  ['wrote nothing', ['--------', []], { phase: 'completed' }, none, ['没有产出', 'fail'], 0],
  [
    'left empty files',
    ['pppppppp', ALL, ' \n'],
    { phase: 'failed' },
    none,
    ['拆解失败', 'fail'],
    85,
  ],
  ['broke off', ['pppppppp', ALL.slice(0, 2)], { phase: 'failed' }, none, ['拆解失败', 'fail'], 85],
  ['was stopped', ['ppp-----', []], { phase: 'cancelled' }, none, ['已停止', 'stop'], 32],
  [
    'lost its host',
    ['ppp-----', []],
    { phase: 'running', interrupted: true },
    none,
    ['已被中断', 'stop'],
    32,
  ],
])('a run that %s', async (_what, [batches, files, text = '雾'], end, open, verdict, percent) => {
  count += 1;
  const bookName = `终${count}`;
  bookRoot = bookRootPath(bookName);
  const chapters = Array.from({ length: CHAPTERS }, (_, i) => ({ globalNo: i + 1, chars: 9 }));
  await write('合并章节索引.json', { chapters, volumes: [{ assetId: '一' }] });
  await leave(batches, files, text, end);

  const ledger = await syncLedger(bookName);
  const [run] = ledger?.deconstruction.runs ?? [];
  if (!run) throw new Error('The ledger has lost the run.');
  expect(ledger?.deconstruction.uncoveredRanges.map(({ from, to }) => [from, to])).toEqual(open);
  const record = { id: 'r', status: 'completed' } as const;
  expect([runOutcome(run).label, recordStatusKind(record, ledger, [])]).toEqual(verdict);
  expect(deconstructionProgress(run.batches.completed, run.batches.total, run.stage)).toBe(percent);
});

import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { estimateTokens, planBatches } from './batchPlan';

let bookRoot: string;
beforeEach(async () => {
  bookRoot = await mkdtemp(join(tmpdir(), 'inkloom-plan-'));
});
afterEach(() => rm(bookRoot, { recursive: true, force: true }));

const write = (name: string, value: object) =>
  writeFile(join(bookRoot, name), JSON.stringify(value));
const writeIndex = (count: number, chars: (i: number) => number = () => 100) =>
  write('合并章节索引.json', {
    chapters: Array.from({ length: count }, (_, i) => ({ globalNo: i + 1, chars: chars(i) })),
  });

test('the splitter’s plan is cut to the scope and numbered anew', async () => {
  await writeIndex(90);
  const batches = [1, 31, 61].map((from) => ({
    fromGlobalNo: from,
    toGlobalNo: from + 29,
    volumeNos: [2],
  }));
  await write('批次计划.json', { tiers: { standard: { batchSize: 30, batches } } });
  expect(await planBatches(bookRoot, { from: 45, to: 70 }, 'standard')).toEqual([
    { batchId: 'B1_ch045-060', from: 45, to: 60, chapterCount: 16, volumeNo: 2 },
    { batchId: 'B2_ch061-070', from: 61, to: 70, chapterCount: 10, volumeNo: 2 },
  ]);
  // The book once ended with chapter 70, and whoever read to its end need not do so again.
  const read = [
    { from: 61, to: 70 },
    { from: 1, to: 60 },
  ];
  const around = await planBatches(bookRoot, { from: 31, to: 90 }, 'standard', read);
  expect(around.map(({ batchId }) => batchId)).toEqual([
    'B1_ch031-060',
    'B2_ch061-070',
    'B3_ch071-090',
  ]);
  // It has none for this profile.
  const deep = await planBatches(bookRoot, { from: 11, to: 75 }, 'deep');
  expect(deep.map(({ chapterCount }) => chapterCount)).toEqual([20, 20, 20, 5]);
  expect(deep[3]?.batchId).toBe('B4_ch071-075');
});

test('the cost of reading is told before it begins', async () => {
  await expect(estimateTokens(bookRoot)).rejects.toThrow('合并章节索引不存在');
  await writeFile(join(bookRoot, '合并章节索引.json'), '{"chapters": [');
  await expect(estimateTokens(bookRoot)).rejects.toThrow('合并章节索引不存在');
  await writeIndex(41, (i) => [1001, 2000, 3000][i] ?? 0);
  expect(await estimateTokens(bookRoot, { from: 1, to: 3 })).toEqual({
    estimatedTokens: 4801,
    batchCount: 1,
    chaptersInScope: 3,
  });
  expect((await estimateTokens(bookRoot, undefined, 'outline')).batchCount).toBe(2);
});

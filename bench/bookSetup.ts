import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { startWorkbench } from '../e2e/workbench';
import { home } from './home';
import type { Figure } from './index';
import { keyTimes } from './keyTime';

const BOOK = '十二卷长书';
const VOLUMES = 12;
const CHAPTERS = 250;
const SENTENCE = '雾是从芦苇根上长出来的，起先只没过脚踝，像谁在滩涂上泼了半盆淘米水。';

function writeVolume(_: unknown, index: number): string {
  const path = join(home, `第${index + 1}卷.txt`);
  const chapters = Array.from(
    { length: CHAPTERS },
    (_chapter, i) => `第${index * CHAPTERS + i + 1}章 灯\n${SENTENCE.repeat(10)}`,
  );
  writeFileSync(path, chapters.join('\n'));
  return path;
}

/** Setting up the deconstruction of a long book, whose preview follows every key. */
export async function bookSetup(): Promise<readonly Figure[]> {
  const { page, stop } = await startWorkbench();
  const filePaths = Array.from({ length: VOLUMES }, writeVolume);
  await page.evaluate((request) => window.quenda?.startBookImport(request), {
    bookName: BOOK,
    filePaths,
  });
  await page.waitForFunction(async () =>
    (await window.quenda?.listImportJobs())?.every(({ stage }) => stage === 'done'),
  );
  await page.getByRole('button', { name: 'AI工具箱' }).click();
  await page.locator('.side-row[title="拆书"]').click();
  const times = [...(await keyTimes(page.getByLabel('拆解名')))];
  await page.getByRole('button', { name: '自定义' }).click();
  for (const label of ['起始章节', '结束章节']) {
    const field = page.getByLabel(label);
    await field.fill('');
    times.push(...(await keyTimes(field, '123456789')));
  }
  await stop();
  const slow = times.toSorted((a, b) => a - b)[Math.floor(times.length * 0.9)];
  return [
    {
      name: '三千章的书配置拆解，十个键里最慢的一个',
      figure: slow ?? Number.POSITIVE_INFINITY,
      goal: 16,
      unit: 'ms',
    },
  ];
}

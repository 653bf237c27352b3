import type { Page } from 'playwright-core';
import { startWorkbench } from '../e2e/workbench';
import type { Figure } from './index';
import { manyWorks } from './manyWorks';
import { middleOf } from './measure';

const TURNS = 15;

/** From the click on a conversation of another work until its thread has been painted. */
const turnTo = (page: Page, work: number): Promise<number> =>
  page.evaluate(async (id) => {
    const row = document.querySelectorAll<HTMLElement>('.side-project')[id];
    const begin = performance.now();
    row?.querySelector<HTMLElement>('.side-sub button')?.click();
    while (true) {
      const mark = performance.getEntriesByName('thread-drawn').at(-1);
      if (mark && mark.startTime > begin) return mark.startTime - begin;
      await new Promise((resolve) => setTimeout(resolve, 5));
    }
  }, work);

/** Turning to another of sixty works. */
export async function turning(): Promise<readonly Figure[]> {
  const { page, stop } = await startWorkbench({ userData: await manyWorks() });
  await page.locator('.side-project').nth(TURNS).waitFor();
  const times: number[] = [];
  for (let work = 1; work <= TURNS; work++) {
    times.push(await turnTo(page, work));
    // What follows the selection has come to rest.
    await page.waitForTimeout(500);
  }
  await stop();
  return [{ name: '转到六十部作品中的另一部', figure: middleOf(times), goal: 130, unit: 'ms' }];
}

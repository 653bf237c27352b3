import type { Page } from 'playwright-core';
import { startWorkbench } from '../e2e/workbench';
import type { Figure } from './index';
import { FIRST_WORK, LONG_WORK, manyWorks } from './manyWorks';
import { middleOf } from './measure';

const RUNS = 5;
const LAST_CHAPTER = '正文/第30卷/第3000章.md';
/** The recount that follows a turn to another work has ended by then. */
const SETTLED_MS = 5000;

/** How long the host takes for what the page asks of it. */
const askHost = (page: Page): Promise<number> =>
  page.evaluate(
    async ([project, last]) => {
      const begin = performance.now();
      await window.quenda?.listFiles(project, '正文', false, true);
      await window.quenda?.readFile(project, last);
      return performance.now() - begin;
    },
    [LONG_WORK.id, LAST_CHAPTER] as const,
  );

/** From the click on the page until its chapters and the text of the last one have been painted. */
const openDesk = (page: Page): Promise<number> =>
  page.evaluate(async () => {
    const painted = () =>
      new Promise<number>((resolve) =>
        requestAnimationFrame(() => setTimeout(() => resolve(performance.now()))),
      );
    const isThere = () =>
      document.querySelector('.rail-row[aria-current]') && document.querySelector('.desk .prose');
    const begin = performance.now();
    document.querySelector<HTMLElement>('.site [title="正文"]')?.click();
    while (!isThere()) await painted();
    return (await painted()) - begin;
  });

/** How many frames are drawn until the chapter that was clicked is marked. */
const chooseChapter = (page: Page, place: number): Promise<number> =>
  page.evaluate(async (index) => {
    const row = document.querySelectorAll<HTMLElement>('.rail-row')[index];
    row?.click();
    let frames = 0;
    do {
      await new Promise(requestAnimationFrame);
      frames += 1;
    } while (!row?.hasAttribute('aria-current') && frames < 100);
    return frames;
  }, place);

/** The chapters of a work of three thousand, beside the one that is open. */
export async function manuscriptPage(): Promise<readonly Figure[]> {
  const { page, stop } = await startWorkbench({ userData: await manyWorks() });
  const showOverview = async ({ name }: typeof LONG_WORK) => {
    const work = page.locator('.side-project', { hasText: name });
    await work.locator('.side-sub button').first().click();
    // That closes the panel.
    await page.getByRole('button', { name: /展开右侧面板/ }).click();
    await page.getByRole('tab', { name: '项目总控' }).click();
    await page.getByText(`《${name}》`).waitFor();
  };
  const times: number[] = [];
  const frames: number[] = [];
  for (let run = 0; run < RUNS; run++) {
    // With another work, what was read of this one is forgotten.
    await showOverview(FIRST_WORK);
    await showOverview(LONG_WORK);
    await page.waitForTimeout(SETTLED_MS);
    // The first time it also wakes the disk.
    await askHost(page);
    const host = await askHost(page);
    times.push((await openDesk(page)) - host);
    frames.push(await chooseChapter(page, run));
  }
  await stop();
  return [
    { name: '主机答完后，三千章的正文页多久可读', figure: middleOf(times), goal: 200, unit: 'ms' },
    { name: '点选另一章到它被标出，以帧计', figure: middleOf(frames), goal: 1 },
  ];
}

/*
 * Measures how smoothly the graph of a work's people moves while it is dragged. It creates a work,
 * writes three hundred people into it as documents, opens their graph and sends made-up pointer
 * events from within the page, one for each frame. The gaps between frames are sorted, and a slow
 * one near the end is the figure, so that a few stray frames do not decide it.
 */
import type { Page } from 'playwright-core';
import { writeDocuments } from '../e2e/sampleWorks';
import { startWorkbench } from '../e2e/workbench';
import type { Figure } from './index';

const PEOPLE = 300;
const FRAMES = 240;
/** The recount that follows the opening of a work has ended by then. */
const SETTLED_MS = 3000;

/** The frames, in milliseconds, while the graph is moved to and fro. */
const dragGraph = (page: Page): Promise<readonly number[]> =>
  page.evaluate(async (count) => {
    const graph = document.querySelector('.site svg[role="group"]')?.parentElement;
    if (!graph) throw new Error('There is no graph.');
    const { x, y } = graph.getBoundingClientRect();
    const point = (type: string, distance: number) =>
      new PointerEvent(type, {
        bubbles: true,
        button: 0,
        clientX: x + 300 + distance,
        clientY: y + 100 + distance,
      });
    // The press goes to the element around the graph and bubbles up from there; the moves and the
    // release go to the window.
    graph.dispatchEvent(point('pointerdown', 0));
    const frames: number[] = [];
    // A frame's callback gets its timestamp, which becomes the promise's value and the start of
    // the first gap.
    let before = await new Promise(requestAnimationFrame);
    for (let index = 0; index < count; index++) {
      // The sine swings the pointer smoothly up to 200 pixels either way, nearly two full swings
      // in 240 frames, so that it keeps moving without running off.
      window.dispatchEvent(point('pointermove', 200 * Math.sin(index / 20)));
      const now = await new Promise<number>(requestAnimationFrame);
      frames.push(now - before);
      before = now;
    }
    window.dispatchEvent(point('pointerup', 0));
    return frames;
  }, FRAMES);

/** A cast of three hundred, moved by hand. */
export async function relationGraph(): Promise<readonly Figure[]> {
  const { page, stop } = await startWorkbench();
  const work = await page.evaluate(() => window.quenda?.createProject({ name: '群像' }));
  if (!work) throw new Error('There is no work.');
  const people = Array.from({ length: PEOPLE }, (_, index) => `守桥人${index + 1}`);
  await writeDocuments(
    work.folderPath,
    Object.fromEntries(people.map((name) => [`人物库/${name}.md`, `# ${name}\n身份：守桥人\n`])),
  );
  // The documents were written straight to the disk, so the host is told to refresh before the
  // page loads anew.
  await page.evaluate((id) => window.quenda?.refreshProjectDomain(id), work.id);
  await page.reload();
  await page.locator('.side-project', { hasText: '群像' }).locator('.side-row').first().click();
  await page.getByRole('tab', { name: '项目总控' }).click();
  await page.getByRole('button', { name: '人物谱系', exact: true }).click();
  await page
    .getByRole('button', { name: `守桥人${PEOPLE} 配角` })
    .first()
    .waitFor();
  await page.getByRole('button', { name: '重置' }).scrollIntoViewIfNeeded();
  await page.waitForTimeout(SETTLED_MS);
  // The gaps arrive in the order of the frames and have to be sorted for the lookup below: index
  // 228 of 240 leaves eleven at or above the figure.
  const frames = (await dragGraph(page)).toSorted((a, b) => a - b);
  await stop();
  return [
    {
      name: '拖动三百人的关系图，一百帧里最慢的第五帧',
      figure: frames[Math.floor(FRAMES * 0.95)] ?? Number.POSITIVE_INFINITY,
      goal: 25,
      unit: 'ms',
    },
  ];
}

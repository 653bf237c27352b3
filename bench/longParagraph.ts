import type { Page } from 'playwright-core';
import { startEditorPage } from '../e2e/editor/editorPage';
import type { Figure } from './index';
import { medianOf } from './measure';

const LINES = Array.from(
  { length: 1000 },
  (_, i) => `${i} 【系统】[获得经验+100]，~一点~别的_话_`,
).join('\n');

/** How long the page stands still when its author pauses. */
async function pauseTime(page: Page, text: string): Promise<number> {
  await page.evaluate((source) => editorPage.open(source), text);
  await page
    .locator('.ProseMirror p')
    .first()
    .click({ position: { x: 60, y: 10 } });
  return medianOf(9, async () => {
    await page.keyboard.insertText('雾');
    return page.evaluate(() => {
      const start = performance.now();
      editorPage.text();
      return performance.now() - start;
    });
  });
}

/**
 * Many web novels have a single line break between their paragraphs: to Markdown a chapter is one. And many an outline
 * is one list.
 */
export async function longParagraph(): Promise<readonly Figure[]> {
  const { browser, open } = await startEditorPage();
  const page = await open();
  const lines = await pauseTime(page, `他\\*喊\\*了。\n${LINES}\n`);
  const items = await pauseTime(page, LINES.replace(/^/gm, '- ').replace(/^.*[1-9] /gm, '\t$&'));
  await browser.close();
  return [
    { name: '一千行的一段里停笔', figure: lines, goal: 50, unit: 'ms' },
    { name: '一千项的大纲里停笔', figure: items, goal: 50, unit: 'ms' },
  ];
}

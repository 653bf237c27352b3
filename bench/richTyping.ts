import { chromium } from 'playwright-core';
import { startWorkbench } from '../e2e/workbench';
import type { Figure } from './index';
import { keyTime } from './keyTime';
import { medianOf } from './measure';
import { restingShare } from './processes';

const PARAGRAPH =
  '雾是从芦苇根上长出来的，起先只没过脚踝，像谁在滩涂上泼了半盆淘米水；等闻苇把灯芯捻到第三遍。';
const PARAGRAPHS = Array.from(
  { length: Math.round(10_000 / PARAGRAPH.length) },
  (_, index) => `${index} ${PARAGRAPH}`,
);
/** By then the text is saved, and each program has cleared away what its start left in memory. */
const SETTLED_MS = 20_000;

/** The same text in a page that can be edited and holds nothing else. */
async function bareKeyTime(): Promise<number> {
  const browser = await chromium.launch({
    executablePath: process.env.INKLOOM_BROWSER ?? 'chromium',
    headless: !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY,
  });
  const page = await browser.newPage({ viewport: { width: 560, height: 800 } });
  const text = PARAGRAPHS.map((paragraph) => `<p>${paragraph}</p>`).join('');
  await page.setContent(`<div contenteditable spellcheck="false">${text}</div>`);
  const time = await keyTime(page.locator('div'));
  await browser.close();
  return time;
}

/** Writing a chapter in the rich editor, and thinking about the next sentence. */
export async function richTyping(): Promise<readonly Figure[]> {
  const workbench = await startWorkbench();
  const { page, stop } = workbench;
  await page.evaluate(async (text) => {
    const project = await window.quenda?.createProject({ name: '短篇' });
    await window.quenda?.writeFile(project?.id ?? '', '一章.md', text);
  }, PARAGRAPHS.join('\n\n'));
  await page.reload();
  await page.locator('.tree-row[title="一章.md"]').click();
  await page.getByRole('button', { name: '退出阅读视图' }).click();
  const key = await keyTime(page.locator('.ProseMirror'));
  await page.waitForTimeout(SETTLED_MS);
  const share = await medianOf(3, () => restingShare(workbench.process.pid as number));
  await stop();
  const bare = await bareKeyTime();
  console.error(`富文本里按一个键 ${key.toFixed(1)} ms，空白页面里 ${bare.toFixed(1)} ms`);
  return [
    { name: '一万字的富文本里按一个键，相对于空白的可编辑页面', figure: key / bare, goal: 2.2 },
    { name: '富文本里光标静置，占一个核心', figure: share, goal: 5, unit: '%' },
  ];
}

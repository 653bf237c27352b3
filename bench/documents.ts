import { chromium, type Page } from 'playwright-core';
import { startWorkbench } from '../e2e/workbench';
import type { Figure } from './index';
import { keyTime } from './keyTime';
import { medianOf, middleOf } from './measure';

const OPENINGS = 5;
const ROUNDS = 5;
const PARAGRAPH =
  '雾是从芦苇根上长出来的，起先只没过脚踝，像谁在滩涂上泼了半盆淘米水；等闻苇把灯芯捻到第三遍。';

const textOf = (length: number): string => {
  const count = Math.round(length / PARAGRAPH.length);
  return Array.from({ length: count }, (_, i) => `${i} ${PARAGRAPH}`).join('\n\n');
};

const LONG = textOf(300_000);
const CHAPTER = textOf(100_000);

/** From the click to the first page on the screen, with the rest of it read. */
const open = (page: Page, path: string): Promise<number> =>
  page.evaluate(async (wanted) => {
    const frame = () => new Promise((resolve) => requestAnimationFrame(resolve));
    const begin = performance.now();
    document.querySelector<HTMLElement>(`.tree-row[title="${wanted}"]`)?.click();
    const place = wanted.replace(/\.md$/, '').split('/').join(' / ');
    while (document.querySelector('.prose header p')?.textContent !== place) await frame();
    await frame();
    return performance.now() - begin;
  }, path);

/** The same text in a page that holds nothing but a text area. */
async function openBarePage(text: string) {
  const browser = await chromium.launch({
    executablePath: process.env.INKLOOM_BROWSER ?? 'chromium',
    headless: !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY,
  });
  const page = await browser.newPage({ viewport: { width: 560, height: 800 } });
  await page.setContent(
    '<textarea spellcheck="false" style="width:100%;height:100vh;font:14px/2 monospace"></textarea>',
  );
  const area = page.locator('textarea');
  await area.evaluate((element, value) => {
    if (element instanceof HTMLTextAreaElement) element.value = value;
  }, text);
  return { area, close: () => browser.close() };
}

/** Opening a long chapter, and typing into its plain text. */
export async function documents(): Promise<readonly Figure[]> {
  const { page, stop } = await startWorkbench();
  await page.evaluate(
    async (texts) => {
      const project = await window.quenda?.createProject({ name: '长篇' });
      for (const [name, text] of Object.entries(texts)) {
        await window.quenda?.writeFile(project?.id ?? '', `${name}.md`, text);
      }
    },
    { 全书: LONG, 长章: CHAPTER, 短章: '# 短\n\n雾。' },
  );
  await page.reload();
  await page.locator('.tree-row[title="全书.md"]').waitFor();
  const opening = await medianOf(OPENINGS, async () => {
    await open(page, '短章.md');
    return open(page, '全书.md');
  });

  const write = async (path: string) => {
    const tree = page.getByRole('button', { name: '显示文件列表' });
    if (await tree.isVisible()) await tree.click();
    await page.locator(`.tree-row[title="${path}"]`).click();
    // Until it has been read, the buttons belong to the document before it.
    await page.locator('.crumbs b', { hasText: path }).waitFor();
    await page.getByRole('button', { name: '查看预览' }).click();
    await page.getByRole('button', { name: '查看源码' }).click();
    return page.getByRole('textbox', { name: path });
  };
  const chapter = await keyTime(await write('长章.md'));
  const field = await write('全书.md');
  const bare = await openBarePage(LONG);
  // In turns, since the machine may be busier at one time than at another.
  const pairs: { readonly here: number; readonly there: number }[] = [];
  for (let i = 0; i < ROUNDS; i++) {
    pairs.push({ here: await keyTime(field), there: await keyTime(bare.area) });
  }
  await bare.close();
  await stop();
  const [long, empty] = (['here', 'there'] as const).map((place) =>
    middleOf(pairs.map((pair) => pair[place])).toFixed(1),
  );
  console.error(
    `三十万字：按键 ${long} ms，空白页面里 ${empty} ms；十万字 ${chapter.toFixed(1)} ms`,
  );
  return [
    { name: '打开三十万字的章节', figure: opening, goal: 1500, unit: 'ms' },
    {
      name: '三十万字里按一个键，相对于空白页面的文本框',
      figure: middleOf(pairs.map(({ here, there }) => here / there)),
      goal: 1.3,
    },
    { name: '十万字里按一个键', figure: chapter, goal: 16, unit: 'ms' },
  ];
}

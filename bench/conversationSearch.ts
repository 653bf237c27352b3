import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { startWorkbench } from '../e2e/workbench';
import type { Figure } from './index';
import { layWork } from './manyWorks';
import { middleOf } from './measure';

const CONVERSATIONS = 2000;
const OPENINGS = 15;

/** From the key until the first rows have been painted. */
async function openSearch(page: Page): Promise<number> {
  await page.evaluate(() => {
    const painted = new Promise((done) => {
      const wait = (pressed: number) =>
        requestAnimationFrame(() => {
          if (!document.querySelector('[role="dialog"] .menu-item')) return wait(pressed);
          const { port1, port2 } = new MessageChannel();
          port1.onmessage = () => done(performance.now() - pressed);
          port2.postMessage(null);
        });
      const listening = { capture: true, once: true };
      window.addEventListener('keydown', () => wait(performance.now()), listening);
    });
    Object.assign(window, { painted });
  });
  await page.keyboard.press('Control+k');
  return page.evaluate(() => (window as unknown as { painted: Promise<number> }).painted);
}

/** Ctrl+K of an author with two thousand conversations. */
export async function conversationSearch(): Promise<readonly Figure[]> {
  const userData = mkdtempSync(join(tmpdir(), 'inkloom-bench-talks-'));
  const conversations = Array.from({ length: CONVERSATIONS }, (_, index) => ({
    id: `talk-${index}`,
    title: `第${index + 1}次商量`,
    turns: 0,
  }));
  mkdirSync(join(userData, '.quenda'));
  const work = await layWork(userData, { id: 'talks', name: '两千次商量', age: 1, conversations });
  writeFileSync(join(userData, '.quenda', 'projects.json'), JSON.stringify([work]));
  const { page, stop } = await startWorkbench({ userData });
  await page.locator('.side-sub').first().waitFor();
  const times: number[] = [];
  for (let opening = 0; opening < OPENINGS; opening++) {
    times.push(await openSearch(page));
    await page.keyboard.press('Escape');
    await page.getByRole('dialog').waitFor({ state: 'detached' });
  }
  await stop();
  await rm(userData, { recursive: true, force: true, maxRetries: 10 });
  return [{ name: '在两千次对话中打开搜索', figure: middleOf(times), goal: 100, unit: 'ms' }];
}

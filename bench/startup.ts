import { spawn } from 'node:child_process';
import { existsSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { chromium } from 'playwright-core';
import { until } from '../e2e/workbench';
import type { Figure } from './index';
import { manyWorks } from './manyWorks';
import { mediansInTurn } from './measure';

const RUNS = 7;
/** A debugger would take part of the time that is measured: it comes when all is quiet. */
const QUIET_AFTER = 4000;

/** When the thread that the window opened with was painted, by the clock of the machine. */
async function drawnAt(portFile: string): Promise<number> {
  const port = readFileSync(portFile, 'utf8').split('\n')[0];
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  const page = browser.contexts()[0]?.pages()[0];
  const time = await until('the thread', () =>
    page?.evaluate(() => {
      const [mark] = performance.getEntriesByName('thread-drawn');
      return mark && performance.timeOrigin + mark.startTime;
    }),
  );
  await browser.close();
  return time;
}

/** From the command to the thread, for an author with sixty works. */
async function startWorkbench(userData: string): Promise<number> {
  const portFile = join(userData, 'browser', 'DevToolsActivePort');
  rmSync(portFile, { force: true });
  const begin = Date.now();
  const options = [`--user-data-dir=${userData}`, '--remote-debugging-port=0'];
  const child = spawn('npm', ['start', '--silent', '--', ...options], {
    stdio: 'ignore',
    // npm passes no signal on: its whole group gets it, as from the keyboard.
    detached: true,
  });
  await until('the window', () => existsSync(portFile));
  await pause(QUIET_AFTER);
  const time = (await drawnAt(portFile)) - begin;
  const exited = new Promise((resolve) => child.once('exit', resolve));
  process.kill(-(child.pid as number), 'SIGINT');
  await exited;
  return time;
}

/** The same browser opening an empty window, until that one has been painted too. */
export async function openEmptyWindow(): Promise<number> {
  const begin = performance.now();
  const browser = await chromium.launch({
    executablePath: process.env.INKLOOM_BROWSER ?? 'chromium',
    headless: !process.env.DISPLAY && !process.env.WAYLAND_DISPLAY,
  });
  const page = await browser.newPage();
  await page.evaluate(
    () => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done))),
  );
  const time = performance.now() - begin;
  await browser.close();
  return time;
}

export async function startup(): Promise<readonly Figure[]> {
  const userData = await manyWorks();
  const [empty, workbench] = await mediansInTurn(RUNS, [
    openEmptyWindow,
    () => startWorkbench(userData),
  ]);
  console.error(`启动到对话出现 ${Math.round(workbench)} ms，空白窗口 ${Math.round(empty)} ms`);
  return [
    {
      name: '六十部作品，启动到对话出现，相对于同一浏览器打开空白窗口',
      figure: workbench / empty,
      goal: 3.5,
    },
  ];
}

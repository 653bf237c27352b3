import { spawn } from 'node:child_process';
import { existsSync, mkdtempSync, readdirSync, readFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium } from 'playwright-core';
import type { Figure } from './index';
import { medianOf } from './measure';

const RUNS = 7;

async function until(isSo: () => boolean): Promise<void> {
  while (!isSo()) await new Promise((resolve) => setTimeout(resolve, 5));
}

/** From the command to the page's word that it stands. */
async function startWorkbench(): Promise<number> {
  const folder = mkdtempSync(join(tmpdir(), 'inkloom-bench-'));
  const log = join(folder, 'logs', 'dev-debug');
  const hasReady = () =>
    existsSync(log) &&
    readdirSync(log).some((file) => readFileSync(join(log, file), 'utf8').includes('"page.ready"'));
  const begin = performance.now();
  const child = spawn('npm', ['start', '--silent', '--', `--user-data-dir=${folder}`], {
    stdio: 'ignore',
    // npm passes no signal on: its whole group gets it, as from the keyboard.
    detached: true,
  });
  await until(hasReady);
  const time = performance.now() - begin;
  const exited = new Promise((resolve) => child.once('exit', resolve));
  process.kill(-(child.pid as number), 'SIGINT');
  await exited;
  // The browser's helpers write on for a moment after it has ended.
  await rm(folder, { recursive: true, force: true, maxRetries: 10 });
  return time;
}

/** The same browser opening an empty window, until that one has been painted too. */
async function openEmptyWindow(): Promise<number> {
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
  const empty = await medianOf(RUNS, openEmptyWindow);
  const workbench = await medianOf(RUNS, startWorkbench);
  console.error(`启动工作台 ${Math.round(workbench)} ms，空白窗口 ${Math.round(empty)} ms`);
  return [
    { name: '启动到页面就绪，相对于同一浏览器打开空白窗口', figure: workbench / empty, goal: 2 },
  ];
}

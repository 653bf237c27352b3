/*
 * Gathers the program into a temporary folder as an installation would have it, starts it there
 * again and again, and reads from its own logs when the page was ready. The starts take turns with
 * the opening of an empty window, and the figure is the ratio of the two medians. All starts share
 * one data folder, so each process must be gone before the next begins, and older log lines must
 * be told from new ones.
 */
import { spawn } from 'node:child_process';
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { until } from '../e2e/workbench';
import { gather } from '../scripts/gather.mjs';
import type { Figure } from './index';
import { mediansInTurn } from './measure';
import { openEmptyWindow } from './startup';

const RUNS = 7;

/** When the page last said that it was ready, by the host's log. */
function readyAfter(logs: string, begin: number): number | undefined {
  // `undefined` means not yet. Missing logs and a last line that is only half written both throw,
  // and both end up there.
  try {
    const texts = readdirSync(logs).map((name) => readFileSync(join(logs, name), 'utf8'));
    const line = texts
      .join('')
      .split('\n')
      .findLast((text) => text.includes('"page.ready"'));
    // Without a ready line the date is NaN, which is not greater than anything and so gives
    // `undefined` as well.
    const time = Date.parse(JSON.parse(line ?? '{}').at);
    // The logs of earlier starts are still in the folder; a page that was ready before `begin`
    // belongs to one of them.
    return time > begin ? time : undefined;
  } catch {
    return undefined;
  }
}

async function startProgram(folder: string): Promise<number> {
  const userData = join(folder, 'data');
  // The log holds dates, so the start needs the wall clock and not `performance.now()`.
  const begin = Date.now();
  const entry = join(folder, 'program', 'app', 'out', 'host', 'index.mjs');
  const child = spawn(process.execPath, [entry, `--user-data-dir=${userData}`], {
    stdio: 'ignore',
    env: {
      ...process.env,
      INKLOOM_DESKTOP_DEV: '',
      INKLOOM_PACKAGED: '1',
      INKLOOM_DESKTOP_UI_URL: 'local',
      // Nobody answers there: an author may well begin without a network.
      INKLOOM_ACCOUNT_BASE_URL: 'http://127.0.0.1:9',
    },
  });
  // Listening begins before the signal is sent, so the exit cannot be missed.
  const exited = new Promise((resolve) => child.once('exit', resolve));
  const logs = join(userData, 'logs', 'dev-debug');
  const time = (await until('the ready page', () => readyAfter(logs, begin))) - begin;
  child.kill('SIGTERM');
  await exited;
  return time;
}

/** The program as it is installed, from its start to the page that one can use. */
export async function packagedStart(): Promise<readonly Figure[]> {
  const folder = mkdtempSync(join(tmpdir(), 'inkloom-packaged-'));
  try {
    await gather(process.cwd(), join(folder, 'program'));
    // This time is thrown away: the first start finds no data folder, while the measured ones find
    // what it left.
    await startProgram(folder);
    const [empty, program] = await mediansInTurn(RUNS, [
      openEmptyWindow,
      () => startProgram(folder),
    ]);
    console.error(
      `安装后启动到页面就绪 ${Math.round(program)} ms，空白窗口 ${Math.round(empty)} ms`,
    );
    return [
      {
        name: '安装后的程序，启动到页面就绪，相对于同一浏览器打开空白窗口',
        figure: program / empty,
        goal: 1.6,
      },
    ];
  } finally {
    rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
  }
}

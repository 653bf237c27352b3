import { type ChildProcess, spawn } from 'node:child_process';
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Browser, chromium, type Page } from 'playwright-core';
import { featureTourStamp } from '../pages/account/news/featureTour';

export interface Workbench {
  readonly page: Page;
  readonly browser: Browser;
  /** The folder that holds all data of this workbench. */
  readonly userData: string;
  /** What the command printed so far. */
  readonly output: () => string;
  readonly process: ChildProcess;
  readonly stop: () => Promise<void>;
}

export interface StartOptions {
  /** What starts the workbench, where that is not the project's own command. */
  readonly entry?: string;
  readonly args?: readonly string[];
  readonly env?: Readonly<Record<string, string>>;
  /** A folder that an earlier workbench left. */
  readonly userData?: string;
  /** Whether it greets its author as a new one; it would do so in the middle of every test. */
  readonly hasTour?: boolean;
}

/** Far longer than anything takes on a machine that is not busy with other things. */
const PATIENCE = 120_000;

export async function until<T>(what: string, find: () => T | undefined | Promise<T | undefined>) {
  const deadline = Date.now() + PATIENCE;
  while (Date.now() < deadline) {
    const found = await find();
    if (found !== undefined && found !== false) return found as NonNullable<T>;
    await new Promise((resolve) => setTimeout(resolve, 25));
  }
  throw new Error(`Waited in vain for ${what}.`);
}

/** Runs the start command as an author would, in a home of its own. */
export function runStart({
  args = [],
  env = {},
  userData,
  entry = 'scripts/start.mjs',
}: StartOptions & { userData: string }) {
  const child = spawn(process.execPath, [entry, `--user-data-dir=${userData}`, ...args], {
    env: { ...process.env, HOME: join(userData, 'home'), ...env },
    stdio: ['ignore', 'pipe', 'pipe'],
  });
  let output = '';
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding('utf8').on('data', (text) => {
      output += text;
    });
  }
  const exited = new Promise<number | null>((resolve) => child.once('exit', resolve));
  return { child, exited, output: () => output };
}

/** Where the browser tells at which port it can be reached. */
const portFileOf = (userData: string) => join(userData, 'browser', 'DevToolsActivePort');

/** Starts a workbench and waits until its page has drawn itself. */
export async function startWorkbench(options: StartOptions = {}): Promise<Workbench> {
  const userData = options.userData ?? mkdtempSync(join(tmpdir(), 'inkloom-window-'));
  const portFile = portFileOf(userData);
  rmSync(portFile, { force: true });
  const { child, exited, output } = runStart({
    ...options,
    userData,
    args: ['--remote-debugging-port=0', ...(options.args ?? [])],
  });
  const ended = exited.then((code) => {
    throw new Error(`The workbench ended with ${code}:\n${output()}`);
  });
  ended.catch(() => {});
  const end = async (look = () => {}) => {
    child.kill('SIGTERM');
    await exited;
    look();
    if (!options.userData) await rm(userData, { recursive: true, force: true, maxRetries: 10 });
  };
  try {
    const { browser, page } = await Promise.race([ended, attach(portFile)]);
    if (!options.hasTour) await page.evaluate(skipTour, featureTourStamp);
    const stop = async () => {
      await browser.close().catch(() => {});
      await end(() => {
        expectNoWordsIn(userData);
        expectNoFaultsIn(userData);
      });
    };
    return { page, browser, userData, output, process: child, stop };
  } catch (error) {
    await end();
    throw error;
  }
}

/**
 * What the pages tell about their use holds nothing of an author's: no text, no title and no path.
 * The works of all tests are Chinese, and the events are not.
 */
function expectNoWordsIn(userData: string): void {
  const queue = join(userData, 'analytics', 'queue.json');
  const events: { readonly properties: object }[] = existsSync(queue)
    ? JSON.parse(readFileSync(queue, 'utf8'))
    : [];
  const telling = events.filter(({ properties }) =>
    // The titles of shortcuts are the maker's.
    /[\u3400-\u9fff]|\/\w+\//.test(JSON.stringify({ ...properties, shortcutTitle: '' })),
  );
  if (telling.length > 0) throw new Error(`Events with words: ${JSON.stringify(telling)}`);
}

const logFolder = (userData: string) => join(userData, 'logs', 'dev-debug');

/** The host outlives what no task has caught, and only its log tells of it. */
function expectNoFaultsIn(userData: string): void {
  const folder = logFolder(userData);
  const logs = readdirSync(folder).map((name) => readFileSync(join(folder, name), 'utf8'));
  const faults = logs
    .flatMap((log) => log.split('\n'))
    // Whatever waits for an answer when the windows close gets none.
    .filter((line) => line.includes('app.fault') && !line.includes('The browser has closed.'));
  if (faults.length > 0) throw new Error(`Nobody has caught:\n${faults.join('\n')}`);
}

/** As if its author had closed this tour some day. */
function skipTour(stamp: string): void {
  localStorage.setItem('quenda:featureTourSeen', JSON.stringify({ stamp }));
}

/** Ends the host as a crash would; its process stands in the log of the day. */
export function killHost(userData: string): void {
  const folder = logFolder(userData);
  const lines = readFileSync(join(folder, readdirSync(folder)[0] ?? ''), 'utf8').split('\n');
  const ready = lines.find((line) => line.includes('"app.ready"')) ?? '{}';
  process.kill(JSON.parse(ready).pid, 'SIGKILL');
}

/** Ends the page as a crash would, and answers the workbench with the page that comes after it. */
export async function killPage(workbench: Workbench): Promise<Workbench> {
  const { page, browser, userData } = workbench;
  const hasDied = page.waitForEvent('crash');
  const session = await page.context().newCDPSession(page);
  session.send('Page.crash').catch(() => {});
  await hasDied;
  await browser.close();
  return { ...workbench, ...(await attach(portFileOf(userData))) };
}

/** Closes the main window beside the pet, and comes back by the pet once something has happened. */
export async function closeBesidePet(
  workbench: Workbench,
  happened: () => Promise<unknown>,
): Promise<Workbench> {
  const { page, browser, userData } = workbench;
  const open = () => browser.contexts()[0]?.pages() ?? [];
  await page.evaluate(() => window.quenda?.setPetEnabled(true));
  const pet = await until('the pet', () => open().find((one) => one.url().endsWith('/pet.html')));
  await page.close();
  await happened();
  if (open().length > 1) throw new Error('The window has come back by itself.');
  await pet.evaluate(() => window.quenda?.showMainWindow());
  await browser.close();
  const next = { ...workbench, ...(await attach(portFileOf(userData))) };
  await next.page.evaluate(() => window.quenda?.setPetEnabled(false));
  return next;
}

/** Connects to the window and waits until its page has drawn itself. */
async function attach(portFile: string): Promise<Pick<Workbench, 'browser' | 'page'>> {
  const port = await until('the debugging port', () =>
    existsSync(portFile) ? readFileSync(portFile, 'utf8').split('\n')[0] || undefined : undefined,
  );
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  const page = await until('the main window', () =>
    browser
      .contexts()[0]
      ?.pages()
      .find((candidate) =>
        /^(http:\/\/127\.0\.0\.1:5178|file:|https:.*\/releases\/)(?!.*\/pet\.html)/.test(
          candidate.url(),
        ),
      ),
  );
  page.context().setDefaultTimeout(PATIENCE);
  // An empty page may stand in the window for a moment, before the pages themselves.
  await page.waitForFunction(() => document.querySelector('#root:not(:has(~ #boot))'));
  return { browser, page };
}

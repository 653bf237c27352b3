import { execFileSync } from 'node:child_process';
import { appendFileSync, mkdirSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { Locator } from 'playwright-core';
import { runCommand, teachModel } from '../conversation';
import { signIn } from '../signIn';
import { startWorkbench, type Workbench } from '../workbench';
import {
  ANEW,
  CHAPTERS,
  chapter,
  checkFiles,
  checkWords,
  count,
  counts,
  everything,
  faults,
  folder,
  LAST_WORDS_MS,
  newWord,
  SHARED,
  settleFor,
  userData,
  words,
  workIn,
} from './words';

// Hours of bad luck in minutes: an author writes, saves, sends, undoes and reverts at random, while an
// agent and a second program write to the same chapters, and host, browser, agent and service are
// killed. `npm run storm -- 6` rages for six minutes and tells what was lost.

const MINUTES = Number(process.argv[2] ?? 1);
const pick = <T>(things: readonly T[]): T => things[Math.floor(Math.random() * things.length)] as T;

let workbench: Workbench;

const textOf = (area: Locator) =>
  area.evaluate((element) =>
    element instanceof HTMLTextAreaElement ? element.value : (element.textContent ?? ''),
  );

const button = (name: string) => workbench.page.getByRole('button', { name, exact: true });
const composer = () => workbench.page.getByRole('textbox', { name: '任务指令' });

async function typeWords(path: string | undefined, number: number): Promise<void> {
  for (let index = 0; index < number; index += 1) {
    const word = newWord('我', path);
    await workbench.page.keyboard.insertText(word.text);
    words.add({ ...word, at: Date.now() });
    await pause(Math.random() * 300);
  }
}

/** Opens a chapter, in one of its two editors, with the caret at its end. */
async function openChapter(path: string): Promise<Locator> {
  const { page } = workbench;
  if (await button('展开右侧面板').isVisible()) await button('展开右侧面板').click();
  if (await button('显示文件列表').isVisible()) await button('显示文件列表').click();
  const row = page.locator('.tree-row[title="正文"]');
  if ((await row.getAttribute('aria-expanded')) === 'false') await row.click();
  await page.locator(`.tree-row[title="${path}"]`).click();
  await page.locator('.crumbs b', { hasText: path }).waitFor();
  if (await button('退出阅读视图').isVisible()) await button('退出阅读视图').click();
  if (Math.random() < 0.5 && (await button('查看源码').isVisible()))
    await button('查看源码').click();
  const area = page.locator('.file-body .ProseMirror, .file-body textarea').first();
  await findOwnWords(path, area);
  await area.focus();
  await page.keyboard.press('Control+End');
  return area;
}

/** Chapters that were opened since the last start. */
const seen = new Set<string>();

/** After a crash the author opens a chapter and finds what they wrote, saved or not. */
async function findOwnWords(path: string, area: Locator): Promise<void> {
  if (seen.has(path)) return;
  seen.add(path);
  const own = [...words].filter((word) => word.path === path && word.writer === '我');
  let missing = own;
  for (let tries = 0; missing.length > 0 && tries < 10; tries += 1) {
    const shown = await textOf(area);
    missing = own.filter(({ text }) => !shown.includes(text));
    await pause(500);
  }
  if (missing.length === 0) return;
  faults.push(
    `${new Date().toISOString()} ${path} does not show ${missing.map(({ text }) => text)}`,
  );
}

async function write(): Promise<void> {
  const path = pick(CHAPTERS);
  const area = await openChapter(path);
  await typeWords(path, 1 + Math.floor(Math.random() * 20));
  const { page } = workbench;
  const next = Math.random();
  if (next < 0.2) {
    // Where the workbench has told of another text, this one is written over it.
    settleFor(path, await textOf(area));
    await page.keyboard.press('Control+s');
  } else if (next < 0.4) {
    settleFor(path, '');
    await page.keyboard.press('Control+z');
  } else if (next < 0.6 && (await button('载入').isVisible())) {
    settleFor(path, chapter(path));
    await button('载入').click();
  }
}

async function compose(): Promise<void> {
  await composer().click();
  await workbench.page.keyboard.press('Control+End');
  await typeWords(undefined, 1 + Math.floor(Math.random() * 10));
  const next = Math.random();
  if (next < 0.3) await workbench.page.keyboard.press('Control+n');
  else if (next < 0.7) await send();
}

/** Some agents add a line, others write a chapter anew from what they read a second ago. */
async function send(): Promise<void> {
  const path = pick(CHAPTERS);
  const word = newWord('它', path);
  const add = `printf '\\n${word.text}' >> '${path}'`;
  const anew = `old=$(cat '${path}'); sleep 1; printf '%s\\n${word.text}' "$old" > '${path}'`;
  await teachModel(workbench, word.text, [
    { tools: [runCommand(path === ANEW ? anew : add)] },
    { text: `写好了。${'雾起。'.repeat(20)}`, delayMs: 20 },
  ]);
  await workbench.page.keyboard.insertText(`写${word.text}`);
  await workbench.page.keyboard.press('Enter');
  count('messages');
}

/** Takes back what a reply changed: with it go the lines that others added in the same minute. */
async function revert(): Promise<void> {
  const { page } = workbench;
  const undo = page.locator('.msg-ai').getByRole('button', { name: '撤销', exact: true }).last();
  if (!(await undo.isVisible())) return;
  await undo.click();
  const others = [...words].filter(({ writer }) => writer !== '我');
  // Noted first: the end may come between.
  for (const word of others) words.delete(word);
  await page.getByRole('dialog').getByRole('button', { name: '撤销' }).click();
  await page.getByRole('dialog').getByRole('button', { name: '知道了' }).click();
  const found = everything();
  for (const word of others) if (found.includes(word.text)) words.add(word);
  count('reverts');
}

/** Looks into a conversation, and so leaves what stands in the composer. */
async function turn(): Promise<void> {
  const rows = workbench.page.locator('.side-row', { hasText: '写' });
  const number = await rows.count();
  if (number > 0) await rows.nth(Math.floor(Math.random() * number)).click();
}

/** A second program adds lines to the chapters, as one that keeps two machines in step does. */
async function writeBeside(signal: AbortSignal): Promise<void> {
  while (!signal.aborted) {
    const path = pick(SHARED);
    const word = newWord('他', path);
    appendFileSync(join(folder, path), `\n${word.text}`);
    words.add(word);
    await pause(500 + Math.random() * 4000);
  }
}

interface Process {
  readonly pid: number;
  readonly parent: number;
  readonly command: string;
}

/** The processes of this workbench alone: other storms rage beside it. */
function processes(): Process[] {
  const all = execFileSync('ps', ['-A', '-o', 'pid=,ppid=,args='], { encoding: 'utf8' })
    .split('\n')
    .map((line) => /^\s*(\d+)\s+(\d+)\s+(.*)$/.exec(line))
    .flatMap((parts) =>
      parts ? [{ pid: Number(parts[1]), parent: Number(parts[2]), command: parts[3] ?? '' }] : [],
    );
  const own = new Set([workbench.process.pid ?? 0]);
  for (const { pid, parent } of [...all, ...all]) if (own.has(parent)) own.add(pid);
  return all.filter(({ pid }) => own.has(pid));
}

const VICTIMS = {
  host: ({ pid }: Process) => pid === workbench.process.pid,
  browser: ({ command }: Process) => command.includes('--remote-debugging-pipe'),
  agent: ({ command }: Process) => command.includes('codex'),
  service: ({ command }: Process) => command.includes('service/main.mjs'),
};

async function begin(): Promise<void> {
  seen.clear();
  workbench = await startWorkbench({ userData, env: { INKLOOM_SERVICE_CONTROL: '1' } });
  if (!folder) {
    await signIn(workbench);
    const place = await workbench.page.evaluate(async () => {
      const project = await window.quenda?.createProject({ name: '风暴' });
      return project?.folderPath ?? '';
    });
    workIn(place);
    mkdirSync(join(folder, '正文'));
    for (const path of CHAPTERS) writeFileSync(join(folder, path), '');
    await workbench.page.reload();
  }
  await workbench.page.locator('.side-account').waitFor();
  workbench.page.context().setDefaultTimeout(10_000);
}

/** One life of the workbench, from its start to its violent end. */
async function live(end: number): Promise<void> {
  try {
    await begin();
  } catch (error) {
    // Ten storms at once leave little of a machine.
    count('slow starts');
    console.error(error);
    await workbench?.stop();
    return;
  }
  const life = new AbortController();
  const beside = writeBeside(life.signal);
  const death = Math.min(end, Date.now() + 5000 + Math.random() * 30_000);
  const acting = (async () => {
    while (!life.signal.aborted) {
      // Whatever the workbench has to say, its author reads it and goes on.
      await workbench.page.keyboard.press('Escape').catch(() => {});
      const act = pick([write, write, write, compose, compose, revert, turn]);
      await act().then(
        () => count(act.name),
        () => life.signal.aborted || count(`${act.name} failed`),
      );
    }
  })();
  await pause(death - Date.now());
  const present = processes();
  const victim = pick(
    (Object.keys(VICTIMS) as (keyof typeof VICTIMS)[]).filter((name) =>
      present.some(VICTIMS[name]),
    ),
  );
  const killed = Math.random() < 0.9 ? present.find(VICTIMS[victim]) : undefined;
  const moment = Date.now();
  if (killed) process.kill(killed.pid, 'SIGKILL');
  count(killed ? `killed ${victim}` : 'ended');
  const isCrash = killed && (victim === 'host' || victim === 'browser');
  // Without its agent or the service the author writes on for a while.
  if (!isCrash) await pause(5000);
  life.abort();
  if (!isCrash) await acting;
  await workbench.stop();
  await Promise.all([acting, beside]);
  checkWords(moment, isCrash ? LAST_WORDS_MS : 0);
  checkFiles();
}

const end = Date.now() + MINUTES * 60_000;
while (Date.now() < end) await live(end);
console.log(JSON.stringify({ ...counts, faults }, null, 1));
if (faults.length === 0) await rm(userData, { recursive: true, force: true }).catch(() => {});
else console.log(userData);
process.exit(faults.length === 0 ? 0 : 1);

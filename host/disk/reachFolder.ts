import { type ChildProcess, fork } from 'node:child_process';
import { join } from 'node:path';
import { setImmediate, setTimeout } from 'node:timers/promises';
import { desktop } from '../desktop/port';
import type { Sighting } from './scout';

/** Time enough for a disk that slept to start turning. */
const PATIENCE_MS = 5000;

/** So long an answer holds for whatever is begun next. */
const FRESH_MS = 50;

/** Longer than the usual work takes that is under way when the program ends. */
const GRACE_MS = 1000;

const SILENT = '作品所在的磁盘没有回应，请检查它的连接，然后再试。';
const AWAY =
  '作品文件夹不存在，请确认所在的磁盘已经连接。如果移动过它，请在「新建项目」里点「使用现有文件夹」重新选中，对话和记录都会回来。';
const CLOSED = '没有打开作品文件夹的权限。';

const isClosed = (code?: string): boolean => code === 'EACCES' || code === 'EPERM';

/** Whether a folder cannot be reached because it is not there; of a silent disk nobody knows. */
export const isAway = ({ code }: NodeJS.ErrnoException): boolean =>
  code !== undefined && !isClosed(code);

/** Why a folder cannot be reached, in the author's language; `code` stays the system's own. */
function refusal({ code, message }: Extract<Sighting, { message: string }>): Error {
  const text = isClosed(code) ? CLOSED : AWAY;
  return Object.assign(new Error(text, { cause: message }), { code });
}

/** One waits for the next question; more are there only while several works are asked for at once. */
let resting: ChildProcess | undefined;

/** The next word of a scout. */
function hear<T>(scout: ChildProcess): Promise<T> {
  scout.ref();
  scout.channel?.ref();
  return new Promise((resolve, reject) => {
    const lose = () => reject(new Error('The scout ended.'));
    scout.once('exit', lose).once('error', reject);
    scout.once('message', (word) => {
      scout.off('exit', lose).off('error', reject);
      scout.unref();
      scout.channel?.unref();
      resolve(word as T);
    });
  });
}

async function startScout(): Promise<ChildProcess> {
  const program = join(desktop.app.getAppPath(), 'out', 'host', 'disk', 'scout.mjs');
  const scout = fork(program, { stdio: ['ignore', 'ignore', 'ignore', 'ipc'], execArgv: [] });
  await hear(scout);
  return scout;
}

async function ask(scout: ChildProcess, folder: string): Promise<Sighting> {
  scout.send(folder);
  const sighting = await hear<Sighting>(scout);
  if (resting) scout.disconnect();
  else resting = scout;
  return sighting;
}

interface Question {
  readonly answer: Promise<Sighting>;
  /** Fails once the disk has been silent for too long. */
  readonly patience: Promise<never>;
}

/** The folders whose disks have yet to answer, each asked once however many want to know. */
const open = new Map<string, Question>();

function askOnce(folder: string): Question {
  const known = open.get(folder);
  if (known) return known;
  const scout = resting?.connected ? Promise.resolve(resting) : startScout();
  resting = undefined;
  const end = async (): Promise<never> => {
    // That a program starts slowly is no fault of the disk.
    await scout;
    await setTimeout(PATIENCE_MS, undefined, { ref: false });
    // A busy host may have the answer already and not have read it.
    await setImmediate();
    throw new Error(SILENT);
  };
  const question: Question = {
    answer: scout.then((ready) => ask(ready, folder)).finally(() => open.delete(folder)),
    patience: end(),
  };
  question.patience.catch(() => {});
  open.set(folder, question);
  return question;
}

/** When the disk of each folder answered last. */
const answered = new Map<string, number>();

async function look(folder: string): Promise<Sighting> {
  const { answer, patience } = askOnce(folder);
  const sighting = await Promise.race([answer, patience]);
  answered.set(folder, performance.now());
  return sighting;
}

/**
 * The real path of a folder of the author's, once its disk has answered. Whoever works in such a folder
 * asks this first: the host has four file threads for everything, and a silent disk keeps each that
 * calls it.
 */
export async function reachFolder(folder: string): Promise<string> {
  const sighting = await look(folder);
  if ('path' in sighting) return sighting.path;
  throw refusal(sighting);
}

export const isReachable = (folder: string): Promise<boolean> =>
  reachFolder(folder).then(
    () => true,
    () => false,
  );

/** When each piece of work began that has not come to an end. */
const begun = new Map<Promise<unknown>, number>();

/** Works in such a folder, and gives up when its disk is silent, or falls silent meanwhile. */
export async function unlessSilent<T>(folder: string, work: () => Promise<T>): Promise<T> {
  const isAwake = performance.now() - (answered.get(folder) ?? Number.NEGATIVE_INFINITY) < FRESH_MS;
  if (!isAwake) await look(folder);
  const done = new AbortController();
  const watch = async (): Promise<never> => {
    for (;;) {
      await setTimeout(PATIENCE_MS, undefined, { ref: false, signal: done.signal });
      await look(folder);
    }
  };
  const result = work();
  begun.set(result, performance.now());
  // Whatever came of it, the disk has answered.
  const end = () => {
    begun.delete(result);
    answered.set(folder, performance.now());
  };
  result.then(end, end);
  try {
    return await Promise.race([result, watch()]);
  } finally {
    done.abort();
  }
}

/** A process that waits for a disk cannot end by itself: it would wait for its own threads. */
export function endWithoutWaiting(): void {
  const isHeld = [...begun.values()].some((since) => performance.now() - since > GRACE_MS);
  if (isHeld) process.kill(process.pid, 'SIGKILL');
}

import { type ChildProcess, fork } from 'node:child_process';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { desktop } from '../desktop/port';
import type { Sighting } from './scout';

/** Time enough for a disk that slept to start turning. */
const PATIENCE_MS = 5000;

const SILENT = '作品所在的磁盘没有回应，请检查它的连接，然后再试。';
const AWAY = '作品文件夹不存在，请确认它没有被移动，所在的磁盘已经连接。';
const CLOSED = '没有打开作品文件夹的权限。';

/** Why a folder cannot be reached, in the author's language; `code` stays the system's own. */
function refusal({ code, message }: Extract<Sighting, { message: string }>): Error {
  const text = code === 'EACCES' || code === 'EPERM' ? CLOSED : AWAY;
  return Object.assign(new Error(text, { cause: message }), { code });
}

/** One waits for the next question; more are there only while several works are asked for at once. */
let resting: ChildProcess | undefined;

const startScout = (): ChildProcess =>
  fork(join(desktop.app.getAppPath(), 'out', 'host', 'workspace', 'scout.mjs'), {
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
    execArgv: [],
  });

async function ask(folder: string): Promise<Sighting> {
  const scout = resting ?? startScout();
  resting = undefined;
  const sighting = await new Promise<Sighting>((resolve, reject) => {
    const lose = () => reject(new Error('The scout ended.'));
    scout.once('exit', lose).once('error', reject);
    scout.once('message', (answer) => {
      scout.off('exit', lose).off('error', reject);
      resolve(answer as Sighting);
    });
    scout.ref();
    scout.channel?.ref();
    scout.send(folder);
  });
  scout.unref();
  scout.channel?.unref();
  if (resting) scout.disconnect();
  else resting = scout;
  return sighting;
}

/** The folders whose disks have yet to answer, each asked once however many want to know. */
const asked = new Map<
  string,
  { readonly answer: Promise<Sighting>; readonly end: Promise<never> }
>();

async function fallSilent(): Promise<never> {
  await setTimeout(PATIENCE_MS, undefined, { ref: false });
  throw new Error(SILENT);
}

/**
 * The real path of a folder of the author's, once its disk has answered. Whoever works in such a folder
 * asks this first: the host has four file threads for everything, and a silent disk keeps each that
 * calls it.
 */
export async function reachFolder(folder: string): Promise<string> {
  let question = asked.get(folder);
  if (!question) {
    question = {
      answer: ask(folder).finally(() => asked.delete(folder)),
      end: fallSilent(),
    };
    question.end.catch(() => {});
    asked.set(folder, question);
  }
  const sighting = await Promise.race([question.answer, question.end]);
  if ('path' in sighting) return sighting.path;
  throw refusal(sighting);
}

/** What is under way in such a folder, given up when its disk has fallen silent meanwhile. */
export async function unlessSilent<T>(folder: string, work: Promise<T>): Promise<T> {
  const done = new AbortController();
  const watch = async (): Promise<never> => {
    for (;;) {
      await setTimeout(PATIENCE_MS, undefined, { ref: false, signal: done.signal });
      await reachFolder(folder);
    }
  };
  try {
    return await Promise.race([work, watch()]);
  } finally {
    done.abort();
  }
}

import { mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { mapWithConcurrency } from '../../shared/concurrency';
import { oneAnswer } from '../../shared/oneAnswer';
import type { Desktop } from '../desktop/port';
import { replaceFile } from '../disk/replaceFile';
import { waitingTime } from '../patience';
import { digestOf, keptFiles } from './keptFiles';
import { type Expected, type Release, readRelease } from './manifest';

export interface Surroundings extends Expected {
  /** When the pages were built that came with the program: no release that is older takes their place. */
  readonly builtAt: number;
  /** Where releases lie on this machine. */
  readonly folder: string;
  readonly fetch: Desktop['net']['fetch'];
  /** Hears why a release is not to be had. */
  readonly tellFailure: (error: unknown) => void;
  /** How long a start waits for a new release, all in all. */
  readonly patienceMs?: number;
}

const PATIENCE_MS = waitingTime(8000);
/** For one file, over the slowest line on which one can still work. */
const FILE_TIMEOUT_MS = 10 * 60 * 1000;
const MAX_MANIFEST_BYTES = 262_144;
/** The largest file of the pages has little more than one. */
const MAX_FILE_BYTES = 32 * 1024 * 1024;
const AT_ONCE = 8;

/** The last release that came down whole, and the last one whose pages have started. */
const FETCHED = 'fetched.json';
const STARTED = 'started.json';

/** Finds the release of the pages that is to run: what it answers is whole, signed and not outdated. */
export function createPageReleases(surroundings: Surroundings) {
  const { directory, folder, patienceMs = PATIENCE_MS } = surroundings;
  const files = keptFiles(join(folder, 'files'));
  let newest: string | undefined;

  async function fetchBytes(address: string, what: string, most: number, signal: AbortSignal) {
    const response = await surroundings.fetch(address, {
      credentials: 'omit',
      cache: 'no-store',
      redirect: 'error',
      signal,
      bypassCustomProtocolHandlers: true,
    });
    if (!response.ok) throw new Error(`无法取得${what}`, { cause: `HTTP ${response.status}` });
    const parts: Uint8Array[] = [];
    let size = 0;
    for await (const part of response.body ?? []) {
      size += part.length;
      // What has no end would fill the memory before anyone could tell that it is wrong.
      if (size > most) throw new Error(`${what}过大`);
      parts.push(part);
    }
    return Buffer.concat(parts);
  }

  async function fetchFile(address: string, path: string, digest: string): Promise<void> {
    if (await files.read(digest)) return;
    const what = `网页文件「${path}」`;
    const patience = AbortSignal.timeout(FILE_TIMEOUT_MS);
    const bytes = await fetchBytes(address, what, MAX_FILE_BYTES, patience);
    if (digestOf(bytes) !== digest) throw new Error(`${what}与发布清单不符`);
    await files.write(digest, bytes);
  }

  async function readKept(name: string): Promise<Release | undefined> {
    const text = await readFile(join(folder, name), 'utf8').catch(() => undefined);
    return text === undefined ? undefined : readRelease(text, surroundings);
  }

  async function keep(name: string, { text }: Release): Promise<void> {
    await mkdir(folder, { recursive: true });
    const path = join(folder, name);
    await replaceFile(path, text, { temporary: `${path}.tmp` });
  }

  async function isOutdated({ publishedAt }: Release): Promise<boolean> {
    const started = await readKept(STARTED).catch(() => undefined);
    return publishedAt < Math.max(surroundings.builtAt, started?.publishedAt ?? 0);
  }

  /** Goes on when nobody waits for it any longer, and then serves the next start. */
  const download = (release: Release): Promise<void> =>
    oneAnswer(`${folder} ${release.text}`, async () => {
      await mapWithConcurrency([...release.files], AT_ONCE, ([path, digest]) =>
        fetchFile(release.directory + encodeURI(path), path, digest),
      );
      await keep(FETCHED, release);
    });

  async function fetchLatest(): Promise<Release> {
    const signal = AbortSignal.timeout(patienceMs);
    const tooLate = new Promise<never>((_, reject) => {
      signal.addEventListener('abort', () => reject(new Error('网页未能及时下载')));
    });
    const find = async () => {
      const address = new URL('manifest.json', directory).href;
      const text = await fetchBytes(address, '网页版本信息', MAX_MANIFEST_BYTES, signal);
      const release = readRelease(text.toString(), surroundings);
      if (await isOutdated(release)) throw new Error('网页发布比已有的页面旧');
      newest = release.text;
      await download(release);
      return release;
    };
    return Promise.race([find(), tooLate]);
  }

  async function findKept(name: string): Promise<Release | undefined> {
    const release = await readKept(name);
    if (!release || (await isOutdated(release))) return undefined;
    const found = await mapWithConcurrency([...release.files.values()], AT_ONCE, files.read);
    if (found.includes(undefined)) throw new Error('保存的网页文件不完整');
    return release;
  }

  const ways = [fetchLatest, () => findKept(FETCHED), () => findKept(STARTED)];

  return {
    /** The releases that can run, the best one first. */
    async *find(): AsyncGenerator<Release> {
      const found = new Set<string>();
      for (const look of ways) {
        const release = await look().catch((error) => void surroundings.tellFailure(error));
        if (!release || found.has(release.text)) continue;
        found.add(release.text);
        yield release;
      }
    },
    readFile: files.read,
    /** From now on no older release is opened. */
    noteStarted: async (release: Release): Promise<void> => {
      await keep(STARTED, release);
      // A newer one may lie here in part.
      if (release.text === newest) await files.removeOthers(new Set(release.files.values()));
    },
  };
}

import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { DEVELOPMENT_ORIGIN, HOST_MARK } from '../shared/addresses';
import { messageOf } from '../shared/messageOf';
import { desktop, type Window } from './desktop/port';
import { nextReadyPage } from './desktopUi';
import { note, originAndPath } from './devLog';
import { isTrustedPage, remoteDirectory } from './pageDirectory';
import { idlePageAddress, isDev, localPageAddress, localPageFile } from './paths';
import { waitingTime } from './patience';
import type { Release } from './releases/manifest';
import { createPageReleases, type Surroundings } from './releases/pageReleases';
import { bringPageStorage } from './releases/pageStorage';
import { serveRelease } from './releases/servedReleases';

const START_TIMEOUT_MS = waitingTime(15_000);

/** Far longer than a local page takes. */
const SILENT_AFTER_MS = 10_000;

/** So long an empty window looks as if it were just opening. */
const UNSEEN_MS = 1500;

const log = (message: string, data: object, level?: 'info' | 'warn') =>
  note({ scope: 'app.window', message, level, data });

/** Written into the program by whoever gathers it, and by nothing that happens later. */
declare const GATHERED_PAGES: Pick<Surroundings, 'keys' | 'contract' | 'builtAt'>;
const gathered = typeof GATHERED_PAGES === 'undefined' ? undefined : GATHERED_PAGES;

const releases =
  remoteDirectory && gathered?.keys.length
    ? createPageReleases({
        ...gathered,
        directory: remoteDirectory,
        folder: join(desktop.app.getPath('userData'), 'page-releases'),
        fetch: (...request) => desktop.net.fetch(...request),
        tellFailure,
      })
    : undefined;

function tellFailure(error: unknown): void {
  // Why a request has failed stands behind the error alone.
  const cause = error instanceof Error ? messageOf(error.cause) || undefined : undefined;
  log('load.remote-error', { url: remoteDirectory, error: messageOf(error), cause }, 'warn');
}

/** Without what the last pages kept, the author can still write. */
function tellStorageFailure(error: unknown): void {
  log('load.storage-error', { error: messageOf(error) }, 'warn');
}

/** Every page of the main window is opened here. */
const open = (window: Window, address: string): Promise<void> =>
  window.loadURL(address + HOST_MARK);

/** Loads a page and waits until it has started: both have to come in time. */
export async function loadReadyDesktopUi(
  window: Window,
  entry: string,
  timeoutMs = START_TIMEOUT_MS,
): Promise<void> {
  const isReady = nextReadyPage();
  await new Promise<void>((resolve, reject) => {
    const timer = setTimeout(() => reject(new Error('网页启动超时')), timeoutMs);
    Promise.all([open(window, entry), isReady])
      .finally(() => clearTimeout(timer))
      .then(() => resolve(), reject);
  });
}

/** The network may be slow: a window without a page shows meanwhile that the workbench is opening. */
async function showSignDuring<T>(window: Window, search: Promise<T>): Promise<T> {
  if (isTrustedPage(window.webContents.getURL())) return search;
  let shown = Promise.resolve();
  const timer = setTimeout(() => {
    shown = window.loadURL(idlePageAddress('waiting')).catch(() => {});
  }, UNSEEN_MS);
  await search.finally(() => clearTimeout(timer));
  // Whoever loads the next page must not take this one's end for its own.
  await shown;
  return search;
}

async function startRelease(window: Window, release: Release): Promise<boolean> {
  if (!releases) return false;
  serveRelease(release, releases.readFile);
  try {
    await bringPageStorage(window, remoteDirectory);
    await loadReadyDesktopUi(window, release.entry);
  } catch (error) {
    tellFailure(error);
    return false;
  }
  const finalUrl = originAndPath(window.webContents.getURL());
  log('load.complete', { mode: 'remote', finalUrl });
  await releases.noteStarted(release).catch(tellFailure);
  return true;
}

/** A page that does not say that it is ready has no way to its host, and is loaded again. */
async function loadOwnPages(window: Window, tries = 3): Promise<void> {
  if (!isDev) await bringPageStorage(window, undefined).catch(tellStorageFailure);
  const isReady = nextReadyPage();
  const mode = isDev ? 'dev-server' : 'local';
  const place = isDev ? { url: DEVELOPMENT_ORIGIN } : { path: localPageFile() };
  log('load.request', { mode, ...place });
  await open(window, isDev ? `${DEVELOPMENT_ORIGIN}/` : localPageAddress());
  const finalUrl = originAndPath(window.webContents.getURL());
  log('load.complete', { mode, ...place, finalUrl });
  const isSilent = !(await Promise.race([isReady, pause(SILENT_AFTER_MS, false, { ref: false })]));
  if (!isSilent || tries === 1 || window.isDestroyed()) return;
  log('page.silent', { finalUrl }, 'warn');
  await loadOwnPages(window, tries - 1);
}

/**
 * Loads the pages of the main window: the newest release that can run, else those that came with the
 * program. `mayReplace` is asked once it is known which, and refuses by throwing.
 */
export async function loadMainWindowContent(window: Window, mayReplace = () => {}): Promise<void> {
  if (remoteDirectory) {
    log(releases ? 'load.request' : 'load.without-keys', { mode: 'remote', url: remoteDirectory });
  }
  const found = releases?.find();
  let next = found && (await showSignDuring(window, found.next()));
  mayReplace();
  while (next && !next.done) {
    if (await startRelease(window, next.value)) return;
    if (window.isDestroyed()) return;
    next = await found?.next();
  }
  if (releases) {
    console.warn(
      `Failed to load remote desktop UI ${remoteDirectory}; falling back to bundled UI.`,
    );
  }
  await loadOwnPages(window);
}

import { join } from 'node:path';
import { isRecord } from '../../shared/jsonValues';
import { desktop, type Window } from '../desktop/port';
import { readJsonFile, writeJsonFileAtomically } from '../disk/jsonFiles';
import { idlePageAddress } from '../paths';
import { waitingTime } from '../patience';
import { serveRelease } from './servedReleases';

/** Far longer than it takes. */
const PATIENCE_MS = waitingTime(10_000);

const noteFile = () => join(desktop.app.getPath('userData'), 'page-storage.json');

/** The page directory whose release ran last; none where it was the local pages. */
async function lastDirectory(): Promise<string | undefined> {
  const note = await readJsonFile(noteFile());
  return isRecord(note) && typeof note.directory === 'string' ? note.directory : undefined;
}

/** It asks the network for nothing, not even for an icon. */
const EMPTY_PAGE =
  '<!doctype html><html style="color-scheme: light dark"><link rel="icon" href="data:,">';

/** An address with the storage of these pages, at which nothing of them runs. */
function emptyPageOf(directory: string | undefined): string {
  if (!directory) return idlePageAddress('storage');
  const storage = new URL('storage/', directory).href;
  const page = new TextEncoder().encode(EMPTY_PAGE);
  serveRelease({ directory: storage, files: new Map([['index.html', 'empty']]) }, async () => page);
  return `${storage}index.html`;
}

type Storage = 'localStorage' | 'sessionStorage';
type Entries = Readonly<Record<string, string>>;

const readEntries = async ({ webContents }: Window, storage: Storage): Promise<Entries> =>
  JSON.parse(await webContents.executeJavaScript(`JSON.stringify({ ...${storage} })`));

async function writeEntries(
  { webContents }: Window,
  storage: Storage,
  entries: Entries,
): Promise<void> {
  const isWritten = await webContents.executeJavaScript(`
    ${storage}.clear();
    for (const [key, text] of Object.entries(${JSON.stringify(entries)})) ${storage}.setItem(key, text);
    true`);
  if (!isWritten) throw new Error('页面存储没有写入');
}

type InTime = <T>(step: Promise<T>) => Promise<T>;

/** Once it is late, the next step is not taken: the author may be at work by then. */
function untilLate(): InTime {
  const late = new Promise<never>((_, reject) => {
    setTimeout(() => reject(new Error('页面存储未能及时转移')), PATIENCE_MS).unref();
  });
  late.catch(() => {});
  return (step) => Promise.race([step, late]);
}

/** The storage of a site reaches the disk when its last page closes, and else up to a minute later. */
async function writeToDisk(page: string, entries: Entries, inTime: InTime): Promise<void> {
  const window = new desktop.BrowserWindow({ show: false, webPreferences: { sandbox: true } });
  const closed = new Promise<void>((resolve) => window.on('closed', () => resolve()));
  try {
    await inTime(window.loadURL(page));
    await inTime(writeEntries(window, 'localStorage', entries));
    window.webContents.session.flushStorageData();
  } finally {
    window.destroy();
  }
  await inTime(closed);
}

/**
 * Pages of another place have another storage, and in it lie the author's settings, pins and whatever
 * words the host does not keep. So before they open they get all that those had that ran last.
 */
export async function bringPageStorage(
  window: Window,
  directory: string | undefined,
): Promise<void> {
  const last = await lastDirectory();
  if (last === directory) return;
  const inTime = untilLate();
  // Pages that are still open write their last words while they go.
  await inTime(window.loadURL(emptyPageOf(last)));
  const kept = await inTime(readEntries(window, 'localStorage'));
  const ofThisWindow = await inTime(readEntries(window, 'sessionStorage'));
  await writeToDisk(emptyPageOf(directory), kept, inTime);
  if (Object.keys(ofThisWindow).length > 0) {
    await inTime(window.loadURL(emptyPageOf(directory)));
    await inTime(writeEntries(window, 'sessionStorage', ofThisWindow));
  }
  await writeJsonFileAtomically(noteFile(), { directory });
}

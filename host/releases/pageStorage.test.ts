import { EventEmitter } from 'node:events';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { runInNewContext } from 'node:vm';
import { beforeEach, expect, test, vi } from 'vitest';
import { desktop, type Window } from '../desktop/port';
import { bringPageStorage } from './pageStorage';

const DIRECTORY = 'https://pages.example/desktop/';

type Entries = Record<string, string>;

/** As a browser keeps them: the texts are its own, the methods are not. */
const entries = (): Entries =>
  Object.create({
    clear(this: Entries) {
      for (const key of Object.keys(this)) delete this[key];
    },
    setItem(this: Entries, key: string, text: string) {
      this[key] = text;
    },
  });

/** By the place that the pages come from. */
let kept: { file: Entries; https: Entries };
let hiddenWindowsOpen: boolean;

class FakeWindow extends EventEmitter {
  readonly ofThisWindow = { file: entries(), https: entries() };
  readonly visited: string[] = [];
  place: keyof typeof kept = 'file';
  leave = () => {};

  constructor(private readonly options: { readonly show?: boolean } = {}) {
    super();
  }
  async loadURL(address: string): Promise<void> {
    if (this.options.show === false && !hiddenWindowsOpen) await new Promise(() => {});
    this.leave();
    this.leave = () => {};
    this.place = address.startsWith('file:') ? 'file' : 'https';
    this.visited.push(address);
  }
  destroy = () => void this.emit('closed');
  webContents = {
    session: { flushStorageData: () => {} },
    executeJavaScript: async (code: string) =>
      runInNewContext(code, {
        localStorage: kept[this.place],
        sessionStorage: this.ofThisWindow[this.place],
      }),
  };
}

beforeEach(() => {
  Object.assign(desktop, { BrowserWindow: FakeWindow, protocol: { handle: () => {} } });
  kept = { file: entries(), https: entries() };
  hiddenWindowsOpen = true;
  rmSync(join(desktop.app.getPath('userData'), 'page-storage.json'), { force: true });
});

const bring = (window: FakeWindow, directory?: string) =>
  bringPageStorage(window as unknown as Window, directory);

test('the pages that open get all that the last ones had, once, and so does the way back', async () => {
  const window = new FakeWindow();
  Object.assign(kept.file, { mode: 'dark', draft: '雾\u2028"渡' });
  Object.assign(kept.https, { mode: 'light', older: 'gone' });
  Object.assign(window.ofThisWindow.file, { run: 'sent' });
  window.leave = () => Object.assign(kept.file, { last: '写到渡口' });
  await bring(window, DIRECTORY);
  expect(kept.https).toEqual({ mode: 'dark', draft: '雾\u2028"渡', last: '写到渡口' });
  expect(window.ofThisWindow.https).toEqual({ run: 'sent' });

  window.visited.length = 0;
  await bring(window, DIRECTORY);
  expect(window.visited).toEqual([]);

  Object.assign(kept.https, { mode: 'light' });
  await bring(window);
  expect(kept.file).toEqual(kept.https);
  expect(kept.file).toMatchObject({ mode: 'light', last: '写到渡口' });
});

test('storage that does not come in time is left where it is, and comes the next time', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  Object.assign(kept.file, { mode: 'dark' });
  hiddenWindowsOpen = false;
  const window = new FakeWindow();
  const failure = expect(bring(window, DIRECTORY)).rejects.toThrow('未能及时');
  await vi.waitFor(() => expect(window.visited).toHaveLength(1));
  await vi.advanceTimersByTimeAsync(10_000);
  await failure;
  vi.useRealTimers();
  expect(kept.https).toEqual({});

  hiddenWindowsOpen = true;
  await bring(window, DIRECTORY);
  expect(kept.https).toEqual({ mode: 'dark' });
});

import { EventEmitter } from 'node:events';
import { expect, test, vi } from 'vitest';
import { installDesktop, type Window } from './desktop/port';
import { installNavigationRules, installWebviewRules } from './navigationRules';

type Opens = (details: { readonly url: string }) => unknown;

/** A page that tells how it opens windows. */
function openPage(more: object = {}) {
  const page = Object.assign(new EventEmitter(), more, {
    open: (() => {}) as Opens,
    setWindowOpenHandler(handler: Opens) {
      page.open = handler;
    },
  });
  return page;
}

test('a document opens one page in the system’s browser, however many it asks for', () => {
  const openExternal = vi.fn(async () => {});
  installDesktop({ shell: { openExternal } } as never);
  const page = openPage();
  installNavigationRules({ webContents: page } as unknown as Window);
  for (let count = 0; count < 12; count += 1) page.open({ url: `https://a.example/${count}` });
  expect(openExternal.mock.calls).toEqual([['https://a.example/0']]);
});

test('a site that opens a window gets its page in the same tab, and keeps its own for an empty one', () => {
  const page = openPage();
  installWebviewRules({ webContents: page } as unknown as Window);
  const loadURL = vi.fn(async () => {});
  const view = openPage({ loadURL });
  page.emit('did-attach-webview', {}, view);
  for (const url of ['about:blank', 'file:///etc/passwd', 'https://a.example/']) view.open({ url });
  expect(loadURL.mock.calls).toEqual([['https://a.example/']]);
});

test.each([
  ['goes', '离开', 0, true],
  ['stays', '留下', 0, false],
  ['stays unasked', '离开', 3600, false],
])('a site with unsaved words %s: %s after %i idle seconds', (_, answer, idle, goes) => {
  const showMessageBoxSync = (_window: Window, { buttons = [] }: Electron.MessageBoxSyncOptions) =>
    buttons.indexOf(answer);
  installDesktop({
    dialog: { showMessageBoxSync },
    powerMonitor: { getSystemIdleTime: () => idle },
  } as never);
  const page = openPage();
  installWebviewRules({ webContents: page } as unknown as Window);
  const view = Object.assign(openPage(), { getTitle: () => '作家后台' });
  page.emit('did-attach-webview', {}, view);
  const preventDefault = vi.fn();
  view.emit('will-prevent-unload', { preventDefault });
  expect(preventDefault).toHaveBeenCalledTimes(Number(goes));
});

import { spawn } from 'node:child_process';
import { dirname } from 'node:path';
import type { Desktop } from '../port';
import type { Browser } from './browser';
import { findOnPath } from './findOnPath.mjs';

const PATIENCE_MS = 3000;

/** Has the system open an address or a path; false when it has nothing to open it with. */
function openWithSystem(target: string): Promise<boolean> {
  const hasDisplay = process.env.DISPLAY || process.env.WAYLAND_DISPLAY;
  if (!hasDisplay || !findOnPath('xdg-open')) return Promise.resolve(false);
  return new Promise((resolve) => {
    // What opens is the author's own: it outlives the workbench.
    const opener = spawn('xdg-open', [target], { stdio: 'ignore', detached: true });
    opener.once('error', () => resolve(false));
    opener.once('exit', (code) => resolve(code === 0));
    // Some openers end only with the program that they have started.
    setTimeout(() => resolve(true), PATIENCE_MS).unref();
    opener.unref();
  });
}

/**
 * Opens addresses and files with what the system has. Without another browser, an ordinary window
 * of our own one serves; links of ours that its page navigates to come back through `onLink`.
 */
export function systemShell(browser: Browser, onLink: (url: string) => void): Desktop['shell'] {
  const openPath = async (path: string) =>
    (await openWithSystem(path)) ? '' : `系统没有能打开它的程序：${path}`;
  return {
    openExternal: async (url) => {
      if (!(await openWithSystem(url))) await openInOwnBrowser(browser, url, onLink);
    },
    openPath,
    showItemInFolder: (path) => void openPath(dirname(path)),
  };
}

async function openInOwnBrowser(
  browser: Browser,
  url: string,
  onLink: (url: string) => void,
): Promise<void> {
  const { session } = await browser.openOutside();
  const take = (address: string | undefined) => {
    if (address?.startsWith('inkloom://')) onLink(address);
  };
  session.on('Page.frameRequestedNavigation', (navigation) => take(navigation.url));
  // A redirect never becomes a navigation of its own: it is read from the answer.
  session.on('Fetch.requestPaused', ({ requestId, responseHeaders }) => {
    take(responseHeaders?.find(({ name }) => name.toLowerCase() === 'location')?.value);
    session.tell('Fetch.continueRequest', { requestId });
  });
  await Promise.all([
    session.send('Page.enable'),
    session.send('Fetch.enable', {
      patterns: [{ urlPattern: '*', resourceType: 'Document', requestStage: 'Response' }],
    }),
  ]);
  // Nobody waits for the page itself, which may take its time.
  session.tell('Page.navigate', { url });
}

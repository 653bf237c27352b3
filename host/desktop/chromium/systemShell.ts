import { dirname } from 'node:path';
import type { Desktop } from '../port';
import type { Browser } from './browser';
import { isOnPath, runProgram } from './programs';

/**
 * Opens addresses and files with what the system has. Without another browser, an ordinary window
 * of our own one serves; links of ours that its page navigates to come back through `onLink`.
 */
export function systemShell(browser: Browser, onLink: (url: string) => void): Desktop['shell'] {
  const hasSystemBrowser = () => Boolean(process.env.DISPLAY) && isOnPath('xdg-open');
  const openPath = async (path: string) => {
    if (!hasSystemBrowser()) return '系统没有可用的文件管理器。';
    const { code } = await runProgram('xdg-open', [path]);
    return code === 0 ? '' : `无法打开：${path}`;
  };
  return {
    openExternal: async (url) => {
      if (!hasSystemBrowser()) await openInOwnBrowser(browser, url, onLink);
      else if ((await runProgram('xdg-open', [url])).code !== 0) {
        throw new Error(`无法打开链接：${url}`);
      }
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

import { join, resolve } from 'node:path';
import { desktop } from '../desktop/port';
import { showMainWindow } from '../mainWindow';

const SCHEME = 'inkloom';

/** The link in a text: the whole of it, or the first one inside it. */
export function findLink(text: string): string | undefined {
  const bare = text.trim().replace(/^["']/, '').replace(/["']$/, '');
  if (bare.startsWith(`${SCHEME}://`)) return bare;
  return /inkloom:\/\/[^\s"']*/.exec(bare)?.[0];
}

const firstLink = (texts: readonly string[]) => texts.map(findLink).find(Boolean);

/**
 * What a link starts where the workbench runs from its source. The host alone would come without the
 * server of its pages, and take them from whoever answers in its place.
 */
export function startCommand(
  [, folder = '', ...args]: readonly string[],
  node = process.env.npm_node_execpath ?? 'node',
): [program: string, args: string[]] {
  const data = args.filter((arg) => arg.startsWith('--user-data-dir='));
  return [node, [join(resolve(folder), 'scripts', 'start.mjs'), ...data]];
}

function registerScheme(): void {
  const { app } = desktop;
  if ('defaultApp' in process)
    app.setAsDefaultProtocolClient(SCHEME, ...startCommand(process.argv));
  else app.setAsDefaultProtocolClient(SCHEME);
}

/**
 * Becomes the one running workbench and takes in links of our scheme, however they arrive.
 * False when another one runs: this process is then asked to quit.
 */
export function registerDeepLinkLifecycle(handleLink: (link: string) => void): boolean {
  const { app } = desktop;
  if (!app.requestSingleInstanceLock()) {
    app.quit();
    return false;
  }
  registerScheme();

  let isReady = false;
  let queued: string | undefined;
  const take = (text: string) => {
    const link = findLink(text);
    if (!link) return;
    if (!isReady) {
      queued = link;
      return;
    }
    showMainWindow();
    handleLink(link);
  };

  app.on('open-url', (event: Electron.Event, url: string) => {
    event.preventDefault();
    take(url);
  });
  app.on('second-instance', (_event: Electron.Event, args: readonly string[]) => {
    showMainWindow();
    const link = firstLink(args);
    if (link) take(link);
  });
  void app.whenReady().then(() => {
    isReady = true;
    const link = queued ?? firstLink(process.argv);
    queued = undefined;
    if (link) take(link);
  });
  return true;
}

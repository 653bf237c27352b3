import type { DevLogLevel } from '../shared/records/shell';
import type { Window } from './desktop/port';
import { note, originAndPath } from './devLog';
import { pageMode } from './pageDirectory';
import { isDev } from './paths';

/** Tells the developer log what the window loaded, and when it stopped answering. */
export function logWindowHistory(window: Window): void {
  const page = window.webContents;
  const address = () => (page.isDestroyed() ? undefined : originAndPath(page.getURL()));
  const log = (message: string, level: DevLogLevel, data: object = {}) =>
    note({ scope: 'app.window', message, level, data: { ...data, url: address() } });

  page.on('did-start-loading', () => log('navigation.start', 'debug', { isDev, mode: pageMode }));
  page.on('did-frame-finish-load', (_event, isMainFrame: boolean) =>
    log('navigation.dom-ready', 'debug', { isMainFrame }),
  );
  page.on('did-finish-load', () =>
    log('navigation.finished', 'info', {
      title: page.getTitle(),
      isLoading: page.isLoadingMainFrame(),
    }),
  );
  page.on(
    'did-fail-load',
    (_event, code: number, description: string, failedUrl: string, isMainFrame: boolean) =>
      log('navigation.failed', isMainFrame ? 'error' : 'warn', {
        code,
        description,
        failedUrl: originAndPath(failedUrl),
        isMainFrame,
      }),
  );
  page.on('render-process-gone', (_event, { reason, exitCode }) =>
    log('renderer.gone', 'error', { reason, exitCode }),
  );
  window.on('unresponsive', () => log('renderer.unresponsive', 'error'));
  window.on('responsive', () => log('renderer.responsive', 'info'));
  window.on('closed', () => log('closed', 'debug'));
}

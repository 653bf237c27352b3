import { DEVELOPMENT_ORIGIN, parseAddress } from '../shared/addresses';
import { desktopUiUrl } from './pageAddresses';
import { isDev, localPageAddress } from './paths';
import { isReleasePage } from './releases/servedReleases';

function resolveRemoteDirectory(): string | undefined {
  if (isDev) return undefined;
  try {
    return desktopUiUrl(process.env.INKLOOM_DESKTOP_UI_URL);
  } catch (error) {
    console.warn('Invalid desktop UI entry; using bundled UI', (error as Error).message);
    return undefined;
  }
}

/** The directory in force; a setting that is no good leads to the local pages. */
export const remoteDirectory = resolveRemoteDirectory();

/** Where the main window looks for its pages first. */
export const pageMode = isDev ? 'dev-server' : remoteDirectory ? 'remote' : 'local';

/** Whether the page at this address came with the program. */
function isLocalPage(address: string): boolean {
  const url = parseAddress(address);
  if (!url) return false;
  if (isDev) return url.origin === DEVELOPMENT_ORIGIN;
  url.hash = '';
  url.search = '';
  return url.href === localPageAddress();
}

/**
 * Whether the page at this address may act as the main window's own. Of the remote directory these
 * are the checked releases alone: whatever else lies there, nobody has vouched for.
 */
export const isTrustedPage = (address: string): boolean =>
  isLocalPage(address) || isReleasePage(address);

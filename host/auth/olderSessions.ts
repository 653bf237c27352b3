import { DESKTOP_UI_URL } from '../../shared/addresses';
import { isRecord } from '../../shared/jsonValues';
import { desktop, type Page } from '../desktop/port';
import { trustedUiUrl } from '../pageDirectory';
import { localPageFile } from '../paths';
import { readSecureFile, removeSecureFile } from '../secureFile';
import { requireAccountPage } from './frontendAccountHost';

/** Earlier versions of the host kept the session themselves. */
const LEGACY_FILE = 'desktop-auth.json';

const SESSION_KEY = 'inkloom.account.session.v1';
const MAX_LENGTH = 64 * 1024;

export async function readLegacyAccountSession(): Promise<unknown> {
  const text = await readSecureFile(LEGACY_FILE);
  return text === undefined ? null : JSON.parse(text);
}

export const clearLegacyAccountSession = (): Promise<void> => removeSecureFile(LEGACY_FILE);

const isFromOwnSite = (page: Page) => trustedUiUrl(page.mainFrame.url, DESKTOP_UI_URL);

/**
 * The session that the local pages kept in their own storage, for the pages of the maker's site
 * that take their place. A hidden copy of the local page, in which nothing mounts, can read it.
 */
export async function readBundledAccountSession(page: Page): Promise<string | null> {
  if (process.env.INKLOOM_DESKTOP_DEV === '1' || !isFromOwnSite(page)) return null;
  const text = await readLocalPageStorage(page);
  // The page may have gone elsewhere meanwhile.
  requireAccountPage({ sender: page, senderFrame: page.mainFrame });
  if (!isFromOwnSite(page) || !text || text.length > MAX_LENGTH) return null;
  const session: unknown = JSON.parse(text);
  const token = isRecord(session) && session.token;
  return typeof token === 'string' && token ? JSON.stringify({ token }) : null;
}

async function readLocalPageStorage(page: Page): Promise<string | null> {
  const window = new desktop.BrowserWindow({
    show: false,
    webPreferences: {
      session: page.session as Electron.Session,
      sandbox: true,
      contextIsolation: true,
      nodeIntegration: false,
    },
  });
  try {
    window.webContents.setWindowOpenHandler(() => ({ action: 'deny' }));
    window.webContents.on('will-navigate', (event: Electron.Event) => event.preventDefault());
    await window.loadFile(localPageFile(), { hash: 'account-migration' });
    return await window.webContents.executeJavaScript(`localStorage.getItem('${SESSION_KEY}')`);
  } finally {
    if (!window.isDestroyed()) window.destroy();
  }
}

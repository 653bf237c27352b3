import { DESKTOP_UI_URL } from '../../shared/addresses';
import type { Page } from '../desktop/port';
import { readSecureFile, removeSecureFile } from '../disk/secureFile';
import { trustedUiUrl } from '../pageAddresses';
import { readAccountSecrets } from './accountSecrets';
import { requireAccountPage } from './frontendAccountHost';

/** Earlier versions of the host kept the session themselves. */
const LEGACY_FILE = 'desktop-auth.json';

export async function readLegacyAccountSession(): Promise<unknown> {
  const text = await readSecureFile(LEGACY_FILE);
  return text === undefined ? null : JSON.parse(text);
}

export const clearLegacyAccountSession = (): Promise<void> => removeSecureFile(LEGACY_FILE);

const isFromOwnSite = (page: Page) => trustedUiUrl(page.mainFrame.url, DESKTOP_UI_URL);

/**
 * The session of the pages that came with the program, for those of the maker's site that take their
 * place. Page storage is not shared with them, and the token lies with the host anyway.
 */
export async function readBundledAccountSession(page: Page): Promise<string | null> {
  if (process.env.INKLOOM_DESKTOP_DEV === '1' || !isFromOwnSite(page)) return null;
  const { token } = await readAccountSecrets();
  // The page may have gone elsewhere meanwhile.
  requireAccountPage({ sender: page, senderFrame: page.mainFrame });
  return token && isFromOwnSite(page) ? JSON.stringify({ token }) : null;
}

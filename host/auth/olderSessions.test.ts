import { expect, test } from 'vitest';
import { DESKTOP_UI_URL } from '../../shared/addresses';
import { desktop, type Page } from '../desktop/port';
import { writeSecureFile } from '../disk/secureFile';

Object.assign(desktop.app, { isPackaged: true });
Object.assign(desktop, {
  protocol: { handle: () => {} },
  safeStorage: {
    isEncryptionAvailable: () => true,
    encryptString: (text: string) => Buffer.from(text).reverse(),
    decryptString: (bytes: Buffer) => Buffer.from(bytes).reverse().toString(),
  },
});

const { saveAccountSecrets } = await import('./accountSecrets');
const { bindAccountWindow } = await import('./frontendAccountHost');
const { clearLegacyAccountSession, readBundledAccountSession, readLegacyAccountSession } =
  await import('./olderSessions');
const { serveRelease } = await import('../releases/servedReleases');

const pageAt = (url: string) => {
  const page = { mainFrame: { url }, on: () => {} } as unknown as Page;
  bindAccountWindow(page);
  return page;
};

test('the token that the host keeps goes to the maker’s own pages, and to no others', async () => {
  const directory = `${DESKTOP_UI_URL}releases/1/`;
  const ownPage = `${directory}index.html`;
  serveRelease({ directory, files: new Map() }, async () => undefined);
  expect(await readBundledAccountSession(pageAt(ownPage))).toBeNull();
  await saveAccountSecrets({ token: 't', expiresAt: '2999-01-01T00:00:00.000Z' });
  expect(await readBundledAccountSession(pageAt(ownPage))).toBe('{"token":"t"}');
  expect(await readBundledAccountSession(pageAt('https://elsewhere.example/'))).toBeNull();

  const page = pageAt(ownPage);
  const answer = readBundledAccountSession(page);
  Object.assign(page.mainFrame, { url: 'https://elsewhere.example/' });
  await expect(answer).rejects.toThrow('不受信的账号来源');
});

test('the session that an earlier host kept is read, and removed when asked', async () => {
  const session = { token: 't', expiresAt: '2999-01-01T00:00:00.000Z' };
  expect(await readLegacyAccountSession()).toBeNull();
  await writeSecureFile('desktop-auth.json', JSON.stringify(session));
  expect(await readLegacyAccountSession()).toEqual(session);
  await clearLegacyAccountSession();
  await clearLegacyAccountSession();
  expect(await readLegacyAccountSession()).toBeNull();
});

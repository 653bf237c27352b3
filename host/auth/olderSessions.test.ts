import { expect, test, vi } from 'vitest';
import { DESKTOP_UI_URL } from '../../shared/addresses';
import { desktop, type Page } from '../desktop/port';
import { writeSecureFile } from '../secureFile';

/** What the local pages have kept in their storage. */
let stored: string | null = null;
const loaded: unknown[] = [];
const destroyed = vi.fn();

Object.assign(desktop.app, { isPackaged: true });
Object.assign(desktop, {
  safeStorage: {
    isEncryptionAvailable: () => true,
    encryptString: (text: string) => Buffer.from(text).reverse(),
    decryptString: (bytes: Buffer) => Buffer.from(bytes).reverse().toString(),
  },
  BrowserWindow: class {
    webContents = {
      setWindowOpenHandler: () => {},
      on: () => {},
      executeJavaScript: async () => stored,
    };
    loadFile = async (_path: string, options: unknown) => void loaded.push(options);
    isDestroyed = () => false;
    destroy = destroyed;
  },
});

const { bindAccountWindow } = await import('./frontendAccountHost');
const { clearLegacyAccountSession, readBundledAccountSession, readLegacyAccountSession } =
  await import('./olderSessions');

const pageAt = (url: string) => {
  const page = { mainFrame: { url }, on: () => {} } as unknown as Page;
  bindAccountWindow(page);
  return page;
};

test('the session of the local pages goes to the maker’s own pages, its token only', async () => {
  const page = pageAt(`${DESKTOP_UI_URL}releases/1/index.html`);
  stored = JSON.stringify({ token: 't', user: { id: 'u' } });
  expect(await readBundledAccountSession(page)).toBe('{"token":"t"}');
  expect(loaded).toEqual([{ hash: 'account-migration' }]);
  expect(destroyed).toHaveBeenCalledTimes(1);
  for (const text of [null, '{}', JSON.stringify({ token: 't' }).padEnd(64 * 1024 + 1)]) {
    stored = text;
    expect(await readBundledAccountSession(page)).toBeNull();
  }
  stored = '{"token":"t"}';
  expect(await readBundledAccountSession(pageAt('https://elsewhere.example/'))).toBeNull();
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

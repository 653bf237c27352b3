import { SIGN_IN_ORIGIN } from '../addresses';
import { desktop } from '../desktop/port';

const LOOPBACK_HOSTS = ['127.0.0.1', 'localhost'];

/** Opens the maker's sign-in page in the browser, and nothing else. */
export async function openAccountLogin(address: string): Promise<void> {
  const url = new URL(address);
  const isDevLaunch = process.env.INKLOOM_DESKTOP_DEV === '1';
  const isSafe =
    url.protocol === 'https:' ||
    (isDevLaunch && url.protocol === 'http:' && LOOPBACK_HOSTS.includes(url.hostname));
  if (!isSafe) throw new Error('授权地址必须使用 HTTPS');
  const isSignInPage =
    url.origin === SIGN_IN_ORIGIN &&
    !url.username &&
    !url.password &&
    url.pathname.startsWith('/desktop-auth');
  if (!isSignInPage) throw new Error('授权地址无效');
  await desktop.shell.openExternal(url.href);
}

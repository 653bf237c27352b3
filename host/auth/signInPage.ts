import { SIGN_IN_SITE } from '../addresses';
import { desktop } from '../desktop/port';

const LOOPBACK_HOSTS = ['127.0.0.1', 'localhost'];

/** The address of the sign-in page, once it is sure that it is one. */
export function checkedSignInAddress(address: string, site: string, isDevLaunch: boolean): string {
  const url = new URL(address);
  const isSafe =
    url.protocol === 'https:' ||
    (isDevLaunch && url.protocol === 'http:' && LOOPBACK_HOSTS.includes(url.hostname));
  if (!isSafe) throw new Error('授权地址必须使用 HTTPS');
  const isSignInPage =
    url.origin === new URL(site).origin &&
    !url.username &&
    !url.password &&
    url.pathname.startsWith('/desktop-auth');
  if (!isSignInPage) throw new Error('授权地址无效');
  return url.href;
}

export const openAccountLogin = async (address: string): Promise<void> =>
  desktop.shell.openExternal(
    checkedSignInAddress(address, SIGN_IN_SITE, process.env.INKLOOM_DESKTOP_DEV === '1'),
  );

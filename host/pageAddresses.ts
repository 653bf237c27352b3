import { DESKTOP_UI_URL, parseAddress } from '../shared/addresses';

const LOCAL_PAGES = ['local', 'file', '0', 'false'];

/** The remote page directory that a setting names; none when it chooses the local pages. */
export function desktopUiUrl(configured: string | undefined): string | undefined {
  const text = configured?.trim() ?? '';
  if (LOCAL_PAGES.includes(text.toLowerCase())) return undefined;
  const url = new URL(text || DESKTOP_UI_URL);
  const isPlainDirectory =
    url.protocol === 'https:' &&
    !url.username &&
    !url.password &&
    !url.search &&
    !url.hash &&
    url.pathname.endsWith('/');
  if (!isPlainDirectory) throw new Error('客户端页面入口必须是无凭据、查询参数的 HTTPS 目录');
  return url.href;
}

/** Whether an address lies inside a directory. */
export function trustedUiUrl(value: string, base: string): boolean {
  const address = parseAddress(value);
  const directory = parseAddress(base);
  return (
    address !== undefined &&
    directory !== undefined &&
    address.origin === directory.origin &&
    !address.username &&
    !address.password &&
    // An encoded separator could name another place to whoever decodes it.
    !/%2f|%5c/i.test(address.pathname) &&
    address.pathname.startsWith(directory.pathname)
  );
}

import { parseAddress } from '../../../shared/addresses';

/** A colon with digits behind it comes before a port. */
const HAS_SCHEME = /^[a-z][a-z\d+.-]*:(?!\d)/i;
/** What runs on this machine seldom has a certificate. */
const IS_HERE = /^(?:(?:[\w-]+\.)*localhost|127(?:\.\d+){3}|0\.0\.0\.0|\[::1\])(?=[:/?#]|$)/i;

/** What the author typed as the address of a web page; empty when it is none. */
export function normalizeWebUrl(text: string): string {
  const words = text.trim();
  if (!words) return '';
  const scheme = IS_HERE.test(words) ? 'http' : 'https';
  const url = parseAddress(HAS_SCHEME.test(words) ? words : `${scheme}://${words}`);
  return url && ['http:', 'https:'].includes(url.protocol) ? url.href : '';
}

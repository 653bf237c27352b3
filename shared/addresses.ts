/** Addresses of the maker's service. Each can be replaced by a setting in the environment. */
export const MAKER_ACCOUNT_URL = 'https://account.inkloom.example';
export const MAKER_SITE_URL = 'https://www.inkloom.example/';

/** The remote page directory of packaged builds. */
export const DESKTOP_UI_URL = `${MAKER_SITE_URL}desktop/`;

/** Where a development launch finds its pages. */
export const DEVELOPMENT_ORIGIN = 'http://127.0.0.1:5178';

/** The query by which a page knows that the host has loaded it, and not a plain browser. */
export const HOST_MARK = '?desktop';

/** The maker's page of editors who look for scripts. */
export const DRAMA_PITCH_URL = 'https://daily.inkloom.example/pitch';

/** None for a text that is no address. */
export function parseAddress(address: string): URL | undefined {
  try {
    return new URL(address);
  } catch {
    return undefined;
  }
}

/** Ready for a path to follow. */
export const withoutTrailingSlashes = (address: string): string =>
  address.replace(/(?<!\/)\/+$/, '');

/** A part of an address as people read it; "50%.md" was never encoded, and stays. */
export function decoded(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

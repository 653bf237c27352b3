import { MAKER_SITE_URL, withoutTrailingSlashes } from '../shared/addresses';

/** The maker's public pages, for what needs no account. */
const SITE_BASE_URL = withoutTrailingSlashes(
  process.env.INKLOOM_ACCOUNT_BASE_URL || MAKER_SITE_URL,
);

export const publicAddress = (path: string, query: Readonly<Record<string, string>> = {}): URL => {
  const address = new URL(SITE_BASE_URL + path);
  for (const [name, value] of Object.entries(query)) address.searchParams.set(name, value);
  return address;
};

/**
 * Reads a public JSON document. No credentials go with it.
 * @param task what the author reads when the site refuses
 */
export async function readSiteJson(
  address: URL | string,
  task: string,
  timeoutMs?: number,
): Promise<unknown> {
  const response = await fetch(address, {
    headers: { Accept: 'application/json' },
    credentials: 'omit',
    ...(timeoutMs && { signal: AbortSignal.timeout(timeoutMs) }),
  });
  if (!response.ok) throw new Error(`${task}请求失败（${response.status}）`);
  return response.json();
}

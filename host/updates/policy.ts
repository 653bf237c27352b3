import { parseAddress } from '../../shared/addresses';
import { isRecord } from '../../shared/jsonValues';
import type { UpdateEnforcement } from '../../shared/records/shell';
import { ACCOUNT_BASE_URL } from '../addresses';
import { readSiteJson } from '../publicSite';

const TIMEOUT_MS = 5000;

const policyAddress = (
  process.env.INKLOOM_UPDATE_POLICY_URL ?? `${ACCOUNT_BASE_URL}/api/client-update-policy`
).trim();

const configAddress = (
  process.env.INKLOOM_APP_CONFIG_URL ?? `${ACCOUNT_BASE_URL}/api/app-config`
).trim();

const trimmed = (value: unknown): string => (typeof value === 'string' ? value.trim() : '');

const withoutMark = (version: string): string => version.trim().replace(/^v/i, '');

/** The order of releases: a part that is missing counts as 0, and of each only its leading digits. */
export function compareReleases(left: string, right: string): number {
  const [a = [], b = []] = [left, right].map((version) => withoutMark(version).split('.'));
  const differences = (a.length > b.length ? a : b).map(
    (_, at) => (Number.parseInt(a[at] ?? '', 10) || 0) - (Number.parseInt(b[at] ?? '', 10) || 0),
  );
  return differences.find(Boolean) ?? 0;
}

export function normalizePolicy(answer: unknown, currentVersion: string): UpdateEnforcement {
  const record = isRecord(answer) ? answer : {};
  const least = withoutMark(
    trimmed(record.minimumSupportedVersion ?? record.minimum_supported_version),
  );
  const manual = parseAddress(trimmed(record.manualDownloadUrl ?? record.manual_download_url));
  return {
    required: least !== '' && compareReleases(currentVersion, least) < 0,
    minimumSupportedVersion: least || undefined,
    reason: trimmed(record.reason) || undefined,
    manualDownloadUrl: /^https?:$/.test(manual?.protocol ?? '') ? manual?.href : undefined,
  };
}

/** Whether the maker still supports this version. Who cannot find out may go on. */
export async function readUpdatePolicy(
  platform: string,
  currentVersion: string,
): Promise<UpdateEnforcement> {
  const read = (address: URL | string) => readSiteJson(address, '更新策略', TIMEOUT_MS);
  try {
    const address = new URL(policyAddress);
    const query = { platform, arch: process.arch, version: currentVersion };
    for (const [name, value] of Object.entries(query)) address.searchParams.set(name, value);
    return normalizePolicy(await read(address), currentVersion);
  } catch {}
  try {
    const config = await read(configAddress);
    const values = isRecord(config) && isRecord(config.values) ? config.values : config;
    return normalizePolicy(values, currentVersion);
  } catch {
    return { required: false };
  }
}

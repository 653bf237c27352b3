import { isRecord, textOf } from '../../shared/jsonValues';
import type { AppConfig, AppConfigValue } from '../../shared/records/shell';
import { siteAddress } from './siteAddress';
import { resolveDesktopBridge } from './targets';

/** An address that a browser may open, else that of the service. */
export function normalizeSiteUrl(value: unknown): string {
  const url = URL.parse(textOf(value) ?? '');
  return url && ['http:', 'https:'].includes(url.protocol) ? url.href : siteAddress();
}

const isScalar = (value: unknown): value is AppConfigValue =>
  value === null || ['string', 'number', 'boolean'].includes(typeof value);

export const pickScalarValues = (record: object): AppConfig['values'] =>
  Object.fromEntries(
    Object.entries(record).filter((entry): entry is [string, AppConfigValue] => isScalar(entry[1])),
  );

/** The service's answer, brought into the form that the host gives. */
export function appConfigFrom(answer: unknown): AppConfig {
  const record = isRecord(answer) ? answer : {};
  const values = isRecord(record.values) ? pickScalarValues(record.values) : {};
  return {
    values,
    feedbackUrl: normalizeSiteUrl(values.feedback_url ?? record.feedbackUrl),
    tutorialUrl: normalizeSiteUrl(values.tutorial_url ?? record.tutorialUrl),
  };
}

/** The maker's settings for this application. */
export async function loadAppConfig(): Promise<AppConfig> {
  const bridge = resolveDesktopBridge();
  if (bridge?.getAppConfig) return bridge.getAppConfig();
  try {
    const response = await fetch(`${siteAddress()}/api/app-config`, {
      headers: { Accept: 'application/json' },
    });
    if (!response.ok) throw new Error(`应用配置请求失败（${response.status}）`);
    return appConfigFrom(await response.json());
  } catch {
    return appConfigFrom(undefined);
  }
}

import { MAKER_SITE_URL, parseAddress } from '../shared/addresses';
import { isRecord } from '../shared/jsonValues';
import type { AppConfig, AppConfigValue } from '../shared/records/shell';
import { ACCOUNT_BASE_URL } from './addresses';
import { desktop } from './desktop/port';
import { isDev } from './paths';
import { readSiteJson } from './publicSite';

/** Every agent turn reads the configuration: a silent service must not hold it up. */
const TIMEOUT_MS = 10_000;

const configAddress = (
  process.env.INKLOOM_APP_CONFIG_URL ??
  process.env.INKLOOM_CONFIG_URL ??
  `${ACCOUNT_BASE_URL}/api/app-config`
).trim();

const isPlain = (value: unknown): value is AppConfigValue =>
  value === null || ['string', 'number', 'boolean'].includes(typeof value);

/** The first address that is there counts, even when it is no good: then the web site's root does. */
function linkAddress(...candidates: readonly unknown[]): string {
  const first = candidates.find((candidate) => candidate !== undefined && candidate !== null);
  const url = parseAddress(String(first).trim());
  return url && ['http:', 'https:'].includes(url.protocol) ? url.href : MAKER_SITE_URL;
}

export function normalizeAppConfig(answer: unknown, development: boolean): AppConfig {
  const record = isRecord(answer) ? answer : {};
  const entries = Object.entries(isRecord(record.values) ? record.values : {})
    .filter((entry): entry is [string, AppConfigValue] => isPlain(entry[1]))
    // Developers see the prompts that stand in the code.
    .filter(([key]) => !development || !key.startsWith('agent_prompt_'));
  const values: Record<string, AppConfigValue> = Object.fromEntries(entries);
  return {
    values,
    feedbackUrl: linkAddress(values.feedback_url, record.feedbackUrl, record.feedback_url),
    tutorialUrl: linkAddress(values.tutorial_url, record.tutorialUrl, record.tutorial_url),
  };
}

let lastAnswer: unknown;

/**
 * The maker's settings for this application. While they cannot be had, they stay as they were: else the
 * next round of a goal would come under far lower limits than the one before.
 */
export async function getAppConfig(): Promise<AppConfig> {
  if (configAddress) {
    lastAnswer = await readSiteJson(configAddress, '应用配置', TIMEOUT_MS).catch(() => lastAnswer);
  }
  return normalizeAppConfig(lastAnswer, isDev);
}

export const openFeedback = async (): Promise<void> =>
  desktop.shell.openExternal((await getAppConfig()).feedbackUrl);

export const openTutorial = async (): Promise<void> =>
  desktop.shell.openExternal((await getAppConfig()).tutorialUrl);

import { MAKER_SITE_URL, parseAddress } from '../../shared/addresses';
import type { PromptShortcut } from '../../shared/records/feeds';
import { readSiteJson } from '../publicSite';
import { promptShortcutsFrom } from './shortcutRecords';

const shortcutsAddress = (
  process.env.INKLOOM_PROMPT_SHORTCUTS_URL ??
  process.env.INKLOOM_PROMPT_BARS_URL ??
  `${MAKER_SITE_URL}api/prompt-shortcuts`
).trim();

function addressForDesktop(): URL | string {
  const url = parseAddress(shortcutsAddress);
  url?.searchParams.set('target', 'pc');
  return url ?? shortcutsAddress;
}

/** Ready prompts for the composer; none when the site cannot be asked. */
export async function listPromptShortcuts(): Promise<PromptShortcut[]> {
  if (!shortcutsAddress) return [];
  return readSiteJson(addressForDesktop(), '悬浮条配置').then(promptShortcutsFrom, () => []);
}

/**
 * Where the host finds what an account service offers beside the accounts, by the names under which it
 * looks in the environment.
 * @param {string} address
 * @returns {Record<string, string>}
 */
export const addressesAt = (address) => ({
  INKLOOM_EXPERTS_URL: `${address}/api/experts`,
  INKLOOM_PROMPT_SHORTCUTS_URL: `${address}/api/prompt-shortcuts`,
  INKLOOM_UPDATE_POLICY_URL: `${address}/api/client-update-policy`,
  QUENDA_SKILL_HUB_URL: `${address}/catalogues/registry.json`,
  QUENDA_SKILL_HUB_FALLBACK_URLS: '',
  QUENDA_MATERIAL_HUB_URL: `${address}/catalogues/materials-registry.json`,
  QUENDA_MATERIAL_HUB_FALLBACK_URLS: '',
});

/**
 * All that an installed program has to know of its service. None without an https address: it opens no
 * other sign-in page, and no other pages of a release.
 * @param {string} [address]
 * @returns {Record<string, string> | undefined}
 */
export function installedAddresses(address = '') {
  if (!URL.canParse(address) || new URL(address).protocol !== 'https:') return undefined;
  const site = address.replace(/\/+$/, '');
  return {
    INKLOOM_ACCOUNT_BASE_URL: site,
    INKLOOM_DESKTOP_UI_URL: `${site}/desktop/`,
    ...addressesAt(site),
  };
}

/** What the host offers to the pages, so that pages which were built at another time can tell. */
export const BRIDGE_VERSION = 1;
export const BRIDGE_CAPABILITIES = [
  'workspace',
  'codex',
  'frontend-account',
  'desktop-ui-ready',
] as const;

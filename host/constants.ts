const env = process.env;

const list = (text: string): string[] =>
  text
    .split(',')
    .map((entry) => entry.trim())
    .filter(Boolean);

export const DEFAULT_OUTPUT_LANGUAGE = 'zh-CN';

const SKILL_STORAGE = 'https://storage.inkloom.example';
const SKILL_SITE = 'https://skills.inkloom.example';

const MAKER_SKILL_HUB_URL = `${SKILL_STORAGE}/skills/registry.json`;

export const DEFAULT_SKILL_HUB_URL = env.QUENDA_SKILL_HUB_URL || MAKER_SKILL_HUB_URL;
export const DEFAULT_SKILL_HUB_FALLBACK_URLS = list(
  env.QUENDA_SKILL_HUB_FALLBACK_URLS ?? `${SKILL_SITE}/registry.json`,
);
export const DEFAULT_MATERIAL_HUB_URL =
  env.QUENDA_MATERIAL_HUB_URL || `${SKILL_STORAGE}/materials/materials-registry.json`;
export const DEFAULT_MATERIAL_HUB_FALLBACK_URLS = list(
  env.QUENDA_MATERIAL_HUB_FALLBACK_URLS ?? `${SKILL_SITE}/materials-registry.json`,
);

const LEGACY_GITHUB_SKILL_HUB_URL = 'https://mirror.inkloom.example/skills/registry.json';

/** Projects that name one of these mean the default registry, wherever that is now. */
export const formerSkillHubUrls: ReadonlySet<string> = new Set([
  MAKER_SKILL_HUB_URL,
  LEGACY_GITHUB_SKILL_HUB_URL,
]);

/** Folders of tools, caches and builds: listings, snapshots, searches and counts pass them by. */
export const excludedProjectDirectoryNames: ReadonlySet<string> = new Set([
  '.cache',
  '.cargo',
  '.gradle',
  '.next',
  '.nuxt',
  '.parcel-cache',
  '.pnpm-store',
  '.pytest_cache',
  '.ruff_cache',
  '.turbo',
  '.venv',
  '.yarn',
  '__pycache__',
  'bower_components',
  'build',
  'Carthage',
  'coverage',
  'dist',
  'dist-electron',
  'env',
  'Pods',
  'release',
  'resources',
  'target',
  'vendor',
  'venv',
  'node_modules',
]);

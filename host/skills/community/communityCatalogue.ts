import { join } from 'node:path';
import { isRecord, type JsonRecord, rawTextOf, uniqueTextsOf } from '../../../shared/jsonValues';
import { oneAnswer } from '../../../shared/oneAnswer';
import type { CommunityCatalogStatus } from '../../../shared/records/skillCatalogue';
import { DEFAULT_SKILL_HUB_URL } from '../../constants';
import { desktop } from '../../desktop/port';
import { readJsonFile, writeJsonFileAtomically } from '../../disk/jsonFiles';
import { download } from '../../packages/download';
import { MOST_PER_FILE } from '../../packages/unpackPackage';
import type { SkillPresentation } from '../skillFolder';

const DAY_MS = 24 * 60 * 60 * 1000;
const MOST_CATALOGUE = 2 * 1024 * 1024;

const ID = /^[A-Za-z0-9_-]+$/;
const NO_ID: ReadonlySet<string> = new Set(['__proto__', 'constructor', 'prototype']);
const VERSION = /^\d+\.\d+\.\d+(?:-[A-Za-z0-9_.-]+)?$/;
const CHECKSUM = /^sha256-[0-9a-f]{64}$/;

/** Beside the maker's own registry, whichever a project uses. */
const address = new URL('community-registry.json', DEFAULT_SKILL_HUB_URL);

export const communityFolder = (): string =>
  join(desktop.app.getPath('userData'), 'community-skills');

const cachePath = () => join(communityFolder(), 'catalog.json');

/** A skill of the catalogue with its latest version, all of it checked. */
export interface CommunityOffer extends SkillPresentation {
  readonly latest: string;
  readonly packageUrl: URL;
  readonly packageSize: number;
  readonly checksum: string;
}

/** No project can hold a key of its own for such a name. */
export function checkCommunityId(id: unknown): string {
  if (typeof id === 'string' && ID.test(id) && !NO_ID.has(id)) return id;
  throw new Error('无效的社区 Skill ID。');
}

function checkAddress(text: unknown, id: string, version: string): URL {
  const folder = new URL(`community/${id}/${version}/`, address);
  const found = typeof text === 'string' && URL.canParse(text, address) && new URL(text, address);
  const isOurs =
    found &&
    found.origin === folder.origin &&
    found.pathname.startsWith(folder.pathname) &&
    !found.username &&
    !found.password &&
    /^https?:$/.test(found.protocol);
  if (!isOurs) throw new Error('社区包地址不属于公司目录。');
  return found;
}

const isTextIfAny = (value: unknown): value is string | undefined =>
  value === undefined || typeof value === 'string';

function checkEntry(entry: unknown, known: ReadonlySet<string>): CommunityOffer {
  const fields: JsonRecord = isRecord(entry) ? entry : {};
  const id = checkCommunityId(fields.id);
  const { displayName, summary, description, featured, hidden, latest } = fields;
  if (!isTextIfAny(displayName) || !isTextIfAny(description)) {
    throw new Error('社区展示信息格式无效。');
  }
  if (known.has(id)) throw new Error('社区目录存在重复 ID。');
  const versions = Array.isArray(fields.versions) ? fields.versions : [];
  const newest = versions.find((version) => isRecord(version) && version.version === latest);
  const { checksum, packageSize, packageUrl } = newest ?? {};
  const isSound =
    VERSION.test(rawTextOf(latest)) &&
    CHECKSUM.test(rawTextOf(checksum)) &&
    Number.isInteger(packageSize) &&
    packageSize >= 1 &&
    packageSize <= MOST_PER_FILE;
  if (!isSound) throw new Error('社区版本元数据无效。');
  const version = rawTextOf(latest);
  return {
    id,
    displayName,
    description,
    summary: rawTextOf(summary) || undefined,
    tags: uniqueTextsOf(fields.tags),
    featured: Number.isInteger(featured) && Number(featured) > 0 ? Number(featured) : undefined,
    hidden: hidden === true || undefined,
    latest: version,
    packageUrl: checkAddress(packageUrl, id, version),
    packageSize,
    checksum,
  };
}

/** All entries are sound, or the catalogue counts for nothing. */
export function checkCatalogue(registry: unknown): readonly CommunityOffer[] {
  if (!isRecord(registry) || registry.schemaVersion !== 1 || !Array.isArray(registry.skills)) {
    throw new Error('社区目录格式无效。');
  }
  const offers = new Map<string, CommunityOffer>();
  for (const entry of registry.skills) {
    const offer = checkEntry(entry, new Set(offers.keys()));
    offers.set(offer.id, offer);
  }
  return [...offers.values()];
}

interface Cache {
  readonly fetchedAt: string;
  readonly registry: unknown;
}

/** A damaged copy counts as none: the next refresh brings another. */
async function readCache(): Promise<Cache | undefined> {
  const cache = await readJsonFile(cachePath());
  return isRecord(cache) && typeof cache.fetchedAt === 'string'
    ? { fetchedAt: cache.fetchedAt, registry: cache.registry }
    : undefined;
}

/** What the catalogue offered last. The copy lies on the disk, so it is checked again. */
export async function readCatalogue(): Promise<readonly CommunityOffer[]> {
  const cache = await readCache();
  return cache ? checkCatalogue(cache.registry) : [];
}

export const getCommunityCatalogStatus = async (): Promise<CommunityCatalogStatus> => ({
  fetchedAt: (await readCache())?.fetchedAt,
});

async function refresh(force: boolean): Promise<CommunityCatalogStatus> {
  const last = (await readCache())?.fetchedAt;
  const age = Date.now() - Date.parse(last ?? '');
  if (!force && age >= 0 && age < DAY_MS) return { fetchedAt: last };
  const bytes = await download(address, {
    most: MOST_CATALOGUE,
    timeoutMs: 20_000,
    tooLarge: '社区 Skill 文件超过大小限制。',
    refused: ({ status }) => `社区 Skill 请求失败（${status}）`,
    isFixed: true,
  });
  const registry = JSON.parse(String(bytes));
  checkCatalogue(registry);
  const fetchedAt = new Date().toISOString();
  await writeJsonFileAtomically(cachePath(), { fetchedAt, registry });
  return { fetchedAt };
}

export const refreshCommunityCatalog = (force = true): Promise<CommunityCatalogStatus> =>
  oneAnswer(refresh, () => refresh(force));

import { createHash } from 'node:crypto';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isRecord, parseJson, rawTextOf, uniqueTextsOf } from '../../../shared/jsonValues';
import { readIfPresent } from '../../disk/existence';
import { makeFolder } from '../../disk/makeFolder';
import { removeFolder } from '../../disk/onceReleased';
import { download } from '../../packages/download';
import { MOST_PER_FILE, unpackPackage } from '../../packages/unpackPackage';
import { isInsideSkill } from '../skillFolder';
import { type CommunityOffer, communityFolder } from './communityCatalogue';

/** One package at a time is made ready here. */
const stagingFolder = () => join(communityFolder(), 'staging');

const MISMATCH = '社区 Skill manifest 与目录不匹配。';

/** The head of a text that has no manifest beside it. */
function manifestFromHead(text: string, id: string) {
  const head = /^---\r?\n([\s\S]*?)^---/m.exec(text);
  const block = head?.index === 0 ? (head[1] ?? '') : '';
  const field = (name: string) =>
    (new RegExp(`^${name}:\\s*(.*)`, 'm').exec(block)?.[1] ?? '')
      .trim()
      .replace(/^["']/, '')
      .replace(/["']$/, '');
  return {
    id: field('name') || id,
    version: field('version') || '0.1.0',
    description: field('description'),
    entry: 'SKILL.md',
  };
}

async function readText(folder: string, name: string): Promise<string> {
  const text = await readIfPresent(join(folder, name));
  if (!text) throw new Error(MISMATCH);
  return String(text);
}

async function readManifest(folder: string, id: string): Promise<Record<string, unknown>> {
  const file = await readIfPresent(join(folder, 'skill.json'));
  if (!file) return manifestFromHead(await readText(folder, 'SKILL.md'), id);
  const manifest = parseJson(String(file).replace(/^\uFEFF/, ''));
  if (!isRecord(manifest)) throw new Error(MISMATCH);
  return manifest;
}

async function fetchPackage({ packageUrl, packageSize, checksum }: CommunityOffer) {
  const bytes = await download(packageUrl, {
    most: MOST_PER_FILE,
    timeoutMs: 120_000,
    tooLarge: '社区 Skill 文件超过大小限制。',
    refused: ({ status }) => `社区 Skill 请求失败（${status}）`,
    isFixed: true,
  });
  const sum = `sha256-${createHash('sha256').update(bytes).digest('hex')}`;
  if (bytes.length !== packageSize || sum !== checksum) {
    throw new Error('社区 Skill 完整性校验失败。');
  }
  return bytes;
}

async function makeReady(offer: CommunityOffer) {
  const archive = join(stagingFolder(), 'package.zip');
  const folder = join(stagingFolder(), 'extracted');
  await writeFile(archive, await fetchPackage(offer));
  await unpackPackage(archive, folder, {
    tooLarge: '社区包解压规模超过限制。',
    unsafe: '社区包包含不安全路径或符号链接。',
  });
  const manifest = await readManifest(folder, offer.id);
  const entry = rawTextOf(manifest.entry) || 'SKILL.md';
  const isOffered = manifest.id === offer.id && manifest.version === offer.latest;
  if (!isOffered || !isInsideSkill(entry)) throw new Error(MISMATCH);
  await readText(folder, entry);
  // Whoever reads the skill later finds its id and version here, also when only a head named them.
  await writeFile(join(folder, 'skill.json'), JSON.stringify(manifest));
  return { folder, tags: uniqueTextsOf(manifest.tags) };
}

/** Fetches, checks and unpacks a package; whatever of it was not taken away is gone afterwards. */
export async function withCommunityPackage<T>(
  offer: CommunityOffer,
  take: (ready: { readonly folder: string; readonly tags: readonly string[] }) => Promise<T>,
): Promise<T> {
  const clear = () => removeFolder(stagingFolder());
  await clear();
  await makeFolder(stagingFolder());
  try {
    return await take(await makeReady(offer));
  } finally {
    await clear().catch(() => {});
  }
}

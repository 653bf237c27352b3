import { createHash, type KeyObject, sign } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { BRIDGE_CAPABILITIES, BRIDGE_VERSION } from '../shared/bridgeVersion';
import { joinManifest, textToSign } from '../shared/signedManifest';
import { contractOf, gatherPages } from './gather.mjs';

const digest = (bytes: Buffer) => createHash('sha256').update(bytes).digest('hex');

/** The digests of all files in a folder, under their paths as addresses write them. */
function digestsIn(folder: string): Record<string, string> {
  const paths = readdirSync(folder, { recursive: true, encoding: 'utf8' }).sort();
  const files = paths.filter((path) => statSync(join(folder, path)).isFile());
  return Object.fromEntries(
    files.map((path) => [path.replaceAll('\\', '/'), digest(readFileSync(join(folder, path)))]),
  );
}

/** Adds the pages of this source to a page directory, as its newest release. */
export async function signRelease(
  root: string,
  directory: string,
  version: string,
  key: KeyObject,
): Promise<void> {
  const release = join(directory, 'releases', version);
  // Programs that have opened a release keep it, and take its version for the same bytes.
  if (existsSync(release)) throw new Error(`界面 ${version} 已经发布过，请换一个版本号。`);
  await gatherPages(root, release);
  const signed = textToSign({
    version,
    bridgeMin: BRIDGE_VERSION,
    bridgeMax: BRIDGE_VERSION,
    capabilities: BRIDGE_CAPABILITIES,
    contract: contractOf(root),
    entry: `releases/${version}/index.html`,
    publishedAt: new Date().toISOString(),
    files: digestsIn(release),
  });
  const signature = sign(null, Buffer.from(signed), key).toString('base64');
  writeFileSync(join(directory, 'manifest.json'), joinManifest(signed, signature));
}

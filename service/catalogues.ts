import { createHash } from 'node:crypto';
import { readdir, readFile, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { Hono } from 'hono';
import { ZipFile } from 'yazl';
import { refuse } from './refusal';

/** One version of a package, with what it says of itself. */
interface Version {
  readonly version: string;
  readonly about: Readonly<Record<string, unknown>>;
  readonly readme?: string;
  readonly bytes: Buffer;
}

interface Offer {
  readonly id: string;
  readonly versions: readonly Version[];
}

/** Packages that are the same give the same archive, whenever and wherever it is made. */
const PACKED_AT = new Date(2026, 0, 1);

const README = 'README.md';

async function pack(folder: string): Promise<Buffer> {
  const zip = new ZipFile();
  const entries = await readdir(folder, { recursive: true });
  for (const name of entries.sort()) {
    const path = join(folder, name);
    const status = await stat(path);
    if (!status.isFile()) continue;
    const mode = status.mode & 0o111 ? 0o100755 : 0o100644;
    const options = { mtime: PACKED_AT, mode, forceDosTimestamp: true };
    zip.addBuffer(await readFile(path), name.replaceAll('\\', '/'), options);
  }
  zip.end();
  return buffer(zip.outputStream);
}

async function readVersion(folder: string, version: string, manifest: string): Promise<Version> {
  return {
    version,
    about: JSON.parse(await readFile(join(folder, manifest), 'utf8')),
    readme: await readFile(join(folder, README), 'utf8').catch(() => undefined),
    bytes: await pack(folder),
  };
}

/** Every folder is a package, and every folder in it one of its versions. */
async function readShelf(folder: string, manifest: string): Promise<readonly Offer[]> {
  const ids = (await readdir(folder)).sort();
  return Promise.all(
    ids.map(async (id) => {
      const names = await readdir(join(folder, id));
      const inOrder = names.sort((a, b) => a.localeCompare(b, 'en', { numeric: true }));
      const versions = inOrder.map((name) => readVersion(join(folder, id, name), name, manifest));
      return { id, versions: await Promise.all(versions) };
    }),
  );
}

/** Which version of a package counts as its latest; without an entry here it is the first one. */
export type LatestVersions = Map<string, string>;

/** The maker's skills and materials: a list of each kind, and their packages beside the lists. */
export function catalogueRoutes(folder: string, latest: LatestVersions) {
  const shelves = {
    official: () => readShelf(join(folder, 'official'), 'skill.json'),
    community: () => readShelf(join(folder, 'community'), 'skill.json'),
    materials: () => readShelf(join(folder, 'materials'), 'material.json'),
  };
  type Kind = keyof typeof shelves;
  const read = new Map<Kind, Promise<readonly Offer[]>>();
  const offersOf = (kind: Kind) => {
    const offers = read.get(kind) ?? shelves[kind]();
    read.set(kind, offers);
    return offers;
  };
  const updatedAt = new Date().toISOString();

  /** An entry says what its latest version says of itself. */
  const listOf = async (kind: Kind) =>
    (await offersOf(kind)).map(({ id, versions }) => {
      const shown = versions.find(({ version }) => version === latest.get(id)) ?? versions[0];
      return {
        ...shown?.about,
        id,
        latest: shown?.version,
        ...(shown?.readme && { readme: README, readmeContent: shown.readme, updatedAt }),
        versions: versions.map(({ version, bytes }) => ({
          version,
          packageUrl: `${kind}/${id}/${version}/${id}.zip`,
          packageSize: bytes.length,
          checksum: `sha256-${createHash('sha256').update(bytes).digest('hex')}`,
        })),
      };
    });

  return new Hono()
    .get('/registry.json', async (c) => c.json({ updatedAt, skills: await listOf('official') }))
    .get('/community-registry.json', async (c) =>
      c.json({ schemaVersion: 1, skills: await listOf('community') }),
    )
    .get('/materials-registry.json', async (c) =>
      c.json({ updatedAt, materials: await listOf('materials') }),
    )
    .get('/:kind{official|community|materials}/:id/:version/:file', async (c) => {
      const { kind, id, version } = c.req.param();
      const offer = (await offersOf(kind as Kind)).find((candidate) => candidate.id === id);
      const found = offer?.versions.find((candidate) => candidate.version === version);
      if (!found) throw refuse(404, '没有这个包。');
      return c.body(new Uint8Array(found.bytes), 200, { 'Content-Type': 'application/zip' });
    });
}

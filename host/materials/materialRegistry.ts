import { join } from 'node:path';
import { isRecord, textOf, uniqueTextsOf } from '../../shared/jsonValues';
import type { MaterialRecord, MaterialRefreshResult } from '../../shared/records/material';
import { DEFAULT_MATERIAL_HUB_FALLBACK_URLS, DEFAULT_MATERIAL_HUB_URL } from '../constants';
import { readJsonFile, writeJsonFileAtomically } from '../disk/jsonFiles';
import { explained } from '../disk/refusals';
import { askMirrors } from '../mirrors';
import { readProject } from '../projects/projectStore';
import { projectStateRootOf } from '../projects/stateRoots';

const TIMEOUT_MS = 20_000;

interface MaterialVersion {
  readonly version?: string;
  readonly packageUrl?: string;
  readonly checksum?: string;
}

/** A material as the registry offers it. */
export interface MaterialEntry {
  readonly id: string;
  readonly displayName?: string;
  readonly description?: string;
  readonly category?: string;
  readonly tags: readonly string[];
  readonly latest?: string;
  readonly readme?: string;
  readonly readmeContent?: string;
  readonly updatedAt?: string;
  /** What it is called in a project. */
  readonly folderName?: string;
  readonly versions: readonly MaterialVersion[];
}

const registryPath = (projectId: string) =>
  join(projectStateRootOf(projectId), 'material-registry.json');

function toEntry(value: unknown): readonly MaterialEntry[] {
  const id = isRecord(value) && textOf(value.id);
  if (!isRecord(value) || !id) return [];
  const versions = Array.isArray(value.versions) ? value.versions.filter(isRecord) : [];
  return [
    {
      id,
      displayName: textOf(value.displayName),
      description: textOf(value.description),
      category: textOf(value.category),
      tags: uniqueTextsOf(value.tags),
      latest: textOf(value.latest),
      readme: textOf(value.readme),
      readmeContent: textOf(value.readmeContent),
      updatedAt: textOf(value.updatedAt),
      folderName: textOf(value.folderName),
      versions: versions.map(({ version, packageUrl, checksum }) => ({
        version: textOf(version),
        packageUrl: textOf(packageUrl),
        checksum: textOf(checksum),
      })),
    },
  ];
}

/** The registry as the project fetched it last; undefined until then. */
export async function readMaterials(
  projectId: string,
): Promise<readonly MaterialEntry[] | undefined> {
  const registry = await readJsonFile(registryPath(projectId));
  return isRecord(registry) && Array.isArray(registry.materials)
    ? registry.materials.flatMap(toEntry)
    : undefined;
}

export const toMaterialRecord = (entry: MaterialEntry, version?: string): MaterialRecord => ({
  id: entry.id,
  name: entry.displayName ?? entry.id,
  description: entry.description,
  category: entry.category,
  tags: entry.tags,
  version,
  latestVersion: entry.latest,
  readme: entry.readme,
  packageUrl: entry.versions.find((offered) => offered.version === (version ?? entry.latest))
    ?.packageUrl,
  readmeContent: entry.readmeContent,
  updatedAt: entry.updatedAt,
});

export const listMaterials = async (projectId: string): Promise<MaterialRecord[]> =>
  ((await readMaterials(projectId)) ?? []).map((entry) => toMaterialRecord(entry));

async function fetchRegistry(address: string) {
  const response = await fetch(address, { signal: AbortSignal.timeout(TIMEOUT_MS) });
  if (!response.ok) throw new Error(`Request failed ${response.status}: ${response.statusText}`);
  const registry = await response.json();
  if (!isRecord(registry) || !Array.isArray(registry.materials)) {
    throw new Error('Invalid material registry');
  }
  return { registry, count: registry.materials.length };
}

export async function requireMaterialProject(projectId: string): Promise<void> {
  if (!(await readProject(projectId))) throw new Error('Project not found.');
}

/** Fetches the registry for a project, from the given address alone if there is one. */
export async function refreshMaterials(
  projectId: string,
  hubUrl?: string,
): Promise<MaterialRefreshResult> {
  await requireMaterialProject(projectId);
  const given = textOf(hubUrl);
  const { address, answer } = await askMirrors(
    given ? [given] : [DEFAULT_MATERIAL_HUB_URL, ...DEFAULT_MATERIAL_HUB_FALLBACK_URLS],
    fetchRegistry,
    (errors) => `远程素材库暂时不可用：${errors.join(' | ')}`,
  );
  await explained(writeJsonFileAtomically(registryPath(projectId), answer.registry));
  return {
    hubUrl: address,
    updatedAt: textOf(answer.registry.updatedAt),
    materialCount: answer.count,
  };
}

import { join } from 'node:path';
import { isRecord, listOf, rawTextOf, textOf, uniqueTextsOf } from '../../../shared/jsonValues';
import { messageOf } from '../../../shared/messageOf';
import type { ProjectRecord } from '../../../shared/records/project';
import type { SkillRegistryRefreshResult } from '../../../shared/records/skillCatalogue';
import { DEFAULT_SKILL_HUB_FALLBACK_URLS, DEFAULT_SKILL_HUB_URL } from '../../constants';
import { readJsonFile, writeJsonFileAtomically } from '../../disk/jsonFiles';
import { explained } from '../../disk/refusals';
import { askMirrors } from '../../mirrors';
import { projectStateRootOf } from '../../projects/stateRoots';
import { readSkillHubConfig, requireSkillProject, updateSkillHubConfig } from '../skillConfig';
import { positiveWhole, type SkillPresentation } from '../skillFolder';

const TIMEOUT_MS = 20_000;

interface RegistryVersion {
  readonly version: string;
  readonly packageUrl: string;
  readonly checksum: string;
}

/** A skill of the maker's, as the registry offers it. */
export interface SkillRegistryEntry extends SkillPresentation {
  readonly latest: string;
  readonly versions: readonly RegistryVersion[];
}

const registryPath = (project: ProjectRecord) =>
  join(projectStateRootOf(project.id), 'skills', 'registry.json');

const toVersion = (value: unknown): readonly RegistryVersion[] =>
  isRecord(value)
    ? [
        {
          version: rawTextOf(value.version),
          packageUrl: rawTextOf(value.packageUrl),
          checksum: rawTextOf(value.checksum),
        },
      ]
    : [];

function toEntry(value: unknown): readonly SkillRegistryEntry[] {
  const id = isRecord(value) && textOf(value.id);
  if (!isRecord(value) || !id) return [];
  return [
    {
      id,
      displayName: textOf(value.displayName),
      summary: textOf(value.summary),
      description: textOf(value.description),
      tags: uniqueTextsOf(value.tags),
      latest: rawTextOf(value.latest),
      versions: listOf(value.versions).flatMap(toVersion),
      featured: positiveWhole(value.featured),
      hidden: value.hidden === true || undefined,
    },
  ];
}

/** The registry as the project fetched it last; undefined until then. */
export async function readCachedRegistry(
  project: ProjectRecord,
): Promise<readonly SkillRegistryEntry[] | undefined> {
  const registry = await readJsonFile(registryPath(project));
  return isRecord(registry) && Array.isArray(registry.skills)
    ? registry.skills.flatMap(toEntry)
    : undefined;
}

async function fetchJson(address: string): Promise<unknown> {
  const response = await fetch(address, { signal: AbortSignal.timeout(TIMEOUT_MS) }).catch(
    (error) => {
      throw new Error(`Request failed for ${address}: ${messageOf(error)}`, { cause: error });
    },
  );
  if (response.ok) return response.json();
  const { status, statusText } = response;
  throw new Error(`Request failed for ${address}: ${status} ${statusText}`);
}

/** Fetches the registry for a project, from the given address alone if there is one. */
export async function refreshRemoteSkills(
  projectId: string,
  hubUrl?: string,
): Promise<SkillRegistryRefreshResult> {
  const project = await requireSkillProject(projectId);
  const given = textOf(hubUrl);
  const known = given ?? (await readSkillHubConfig(project)).hubUrl;
  const others = given ? [] : [DEFAULT_SKILL_HUB_URL, ...DEFAULT_SKILL_HUB_FALLBACK_URLS];
  const { address, answer } = await askMirrors(
    [known, ...others],
    fetchJson,
    (errors, asked) =>
      `远程 Skill Hub 暂时不可用。已尝试：${asked.join(', ')}。${errors.join(' | ')}`,
  );
  if (!isRecord(answer) || !Array.isArray(answer.skills)) {
    throw new Error('Skill registry must contain a skills array.');
  }
  await explained(writeJsonFileAtomically(registryPath(project), answer));
  await updateSkillHubConfig(project, (config) => ({ ...config, hubUrl: address }));
  return {
    hubUrl: address,
    updatedAt: textOf(answer.updatedAt),
    skillCount: answer.skills.length,
  };
}

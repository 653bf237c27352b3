import { join } from 'node:path';
import { inTurn } from '../../../shared/inTurn';
import type { ProjectDomain, ProjectDomainReadResult } from '../../../shared/records/archive';
import { readJsonFile, readJsonToChange, writeJsonFileAtomically } from '../../disk/jsonFiles';
import { isPathSegment } from '../projectId';
import { initializeProjectIndex } from '../projectIndex';
import { projectStateRoot } from '../stateRoots';
import { normalizeDomain } from './domainRecord';

export const domainFilePath = (projectId: string): string =>
  join(projectStateRoot(projectId), 'metrics', 'domain.json');

export async function readProjectDomain(projectId: string): Promise<ProjectDomainReadResult> {
  await initializeProjectIndex().catch(() => {});
  const file = isPathSegment(projectId) ? await readJsonFile(domainFilePath(projectId)) : null;
  const domain = normalizeDomain(file);
  return { domain, stale: domain?.stale ?? false };
}

/**
 * The only way to a new archive file: one change after the other, each built on what is stored. Null
 * leaves the file as it is, and one that cannot be read ends the change.
 */
export function changeProjectDomain(
  projectId: string,
  change: (stored: ProjectDomain | null) => Promise<ProjectDomain | null>,
): Promise<boolean> {
  const path = domainFilePath(projectId);
  return inTurn(path, async () => {
    const domain = await change(await readJsonToChange(path, '项目档案', normalizeDomain));
    if (domain) await writeJsonFileAtomically(path, domain);
    return domain !== null;
  });
}

import { join } from 'node:path';
import type { ProjectFacts } from '../../../shared/records/facts';
import { writeJsonFileAtomically } from '../../disk/jsonFiles';
import { projectStateRoot } from '../stateRoots';

export const factsPath = (projectId: string): string =>
  join(projectStateRoot(projectId), 'metrics', 'facts.json');

/** A record that cannot be written is counted again when it is next asked for. */
export const writeFacts = (projectId: string, facts: ProjectFacts): Promise<void> =>
  writeJsonFileAtomically(factsPath(projectId), facts).catch(() => {});

import { describeWorkFiles, listWorkFiles } from '../../disk/workFiles';

export interface ProjectScanEntry {
  readonly relPath: string;
  readonly mtimeMs: number;
  readonly size: number;
}

interface ProjectPaths {
  /** Relative to the project folder, with "/" separators, ordered by code units. */
  readonly paths: readonly string[];
  /** False when a folder could not be listed or the project has more files than a scan takes. */
  readonly isComplete: boolean;
}

/**
 * Far more than a work has, outlines for each of some thousand chapters included. Somebody may open a
 * whole disk as one.
 */
const MAX_DOMAIN_SCAN_FILES = 40_000;

/** The files of a project by their paths alone, which is all that most readers need. */
export async function listProjectPaths(root: string): Promise<ProjectPaths> {
  const { paths, isComplete } = await listWorkFiles(root, MAX_DOMAIN_SCAN_FILES);
  return { paths: paths.sort(), isComplete };
}

/** What the disk tells of each file; those that have gone meanwhile are left out. */
export async function describeFiles(
  root: string,
  paths: readonly string[],
): Promise<ProjectScanEntry[]> {
  const found = await describeWorkFiles(root, paths);
  return paths.flatMap((relPath, index) => {
    const details = found[index];
    return details ? [{ relPath, mtimeMs: Math.trunc(details.mtimeMs), size: details.size }] : [];
  });
}

export const scanProjectFiles = async (root: string): Promise<readonly ProjectScanEntry[]> =>
  describeFiles(root, (await listProjectPaths(root)).paths);

import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { mapWithConcurrency } from '../../../shared/concurrency';
import { mayHoldDocuments, readEntries } from '../../workspace/folderEntries';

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

const MAX_DOMAIN_SCAN_FILES = 4000;
const READS_AT_ONCE = 32;

/** The files of a project by their paths alone, which is all that most readers need. Links are never followed. */
export async function listProjectPaths(root: string): Promise<ProjectPaths> {
  const paths: string[] = [];
  let isComplete = true;
  const walk = async (folder: string): Promise<void> => {
    const children = await readEntries(join(root, folder)).catch(() => {
      isComplete = false;
      return [];
    });
    for (const child of children) {
      if (paths.length >= MAX_DOMAIN_SCAN_FILES) {
        isComplete = false;
        return;
      }
      const path = folder ? `${folder}/${child.name}` : child.name;
      if (child.isFile) paths.push(path);
      else if (child.isFolder && mayHoldDocuments(child.name)) await walk(path);
    }
  };
  await walk('');
  return { paths: paths.sort(), isComplete };
}

/** What the disk tells of each file; those that have gone meanwhile are left out. */
export async function describeFiles(
  root: string,
  paths: readonly string[],
): Promise<ProjectScanEntry[]> {
  const found = await mapWithConcurrency(paths, READS_AT_ONCE, async (relPath) => {
    const status = await stat(join(root, relPath)).catch(() => undefined);
    return status && { relPath, mtimeMs: Math.trunc(status.mtimeMs), size: status.size };
  });
  return found.filter((entry) => entry !== undefined);
}

export const scanProjectFiles = async (root: string): Promise<readonly ProjectScanEntry[]> =>
  describeFiles(root, (await listProjectPaths(root)).paths);

import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { mapWithConcurrency } from '../../../shared/concurrency';
import { byCodeUnits } from '../../../shared/sorting';
import { mayHoldDocuments, readEntries } from '../../workspace/folderEntries';

export interface ProjectScanEntry {
  /** Relative to the project folder, with "/" separators. */
  readonly relPath: string;
  readonly mtimeMs: number;
  readonly size: number;
}

interface ProjectScan {
  readonly entries: readonly ProjectScanEntry[];
  /** False when a folder could not be listed or the project has more files than a scan takes. */
  readonly isComplete: boolean;
}

const MAX_DOMAIN_SCAN_FILES = 4000;
const READS_AT_ONCE = 32;

/** The files of a project. Links are never followed. */
export async function scanProject(root: string): Promise<ProjectScan> {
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
  const found = await mapWithConcurrency(paths, READS_AT_ONCE, async (relPath) => {
    const status = await stat(join(root, relPath)).catch(() => undefined);
    return status && { relPath, mtimeMs: Math.trunc(status.mtimeMs), size: status.size };
  });
  const entries = found
    .filter((entry) => entry !== undefined)
    .sort((a, b) => byCodeUnits(a.relPath, b.relPath));
  return { entries, isComplete };
}

export const scanProjectFiles = async (root: string): Promise<readonly ProjectScanEntry[]> =>
  (await scanProject(root)).entries;

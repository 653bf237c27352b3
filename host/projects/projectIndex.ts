import { join } from 'node:path';
import { inTurn } from '../../shared/inTurn';
import { readJsonList, readListToChange, writeJsonFileAtomically } from '../jsonFiles';
import { workspaceFolder } from './dataRoots';
import { seedProjectStateRoots } from './stateRoots';

export interface ProjectIndexEntry {
  readonly id: string;
  readonly folderPath: string;
  /** Absent in entries of older versions. */
  readonly stateRoot?: string;
}

const indexPath = (): string => join(workspaceFolder(), 'projects.json');

let seeding: Promise<void> | undefined;

/**
 * Learns from the index where each project keeps its records. Pages may ask before that is known,
 * so whoever resolves a state root waits for this first.
 */
export function initializeProjectIndex(): Promise<void> {
  seeding ??= readListToChange<ProjectIndexEntry>(indexPath())
    .then(seedProjectStateRoots)
    .catch((error) => {
      seeding = undefined;
      throw error;
    });
  return seeding;
}

export async function readProjectIndex(): Promise<readonly ProjectIndexEntry[]> {
  return (await readJsonList(indexPath())) as readonly ProjectIndexEntry[];
}

/** Projects are made, changed and deleted one at a time. */
export const changingProjects = <T>(change: () => Promise<T>): Promise<T> =>
  inTurn(indexPath(), change);

/** Replaces the index by what `change` makes of it; only while projects are being changed. */
export async function changeProjectIndex(
  change: (entries: readonly ProjectIndexEntry[]) => readonly ProjectIndexEntry[],
): Promise<void> {
  const entries = await readListToChange<ProjectIndexEntry>(indexPath());
  await writeJsonFileAtomically(indexPath(), change(entries));
}

import { join } from 'node:path';
import { inTurn } from '../../shared/inTurn';
import { isFilledText } from '../../shared/jsonValues';
import { readJsonList, readListToChange, writeJsonFileAtomically } from '../disk/jsonFiles';
import { workspaceFolder } from './dataRoots';
import { isPathSegment } from './projectId';
import { seedProjectStateRoots } from './stateRoots';

export interface ProjectIndexEntry {
  readonly id: string;
  readonly folderPath: string;
  /** Absent in entries of older versions, as the next one is. */
  readonly stateRoot?: string;
  /** By which the folder is known again when it has been moved. */
  readonly folderMark?: string;
}

const indexPath = (): string => join(workspaceFolder(), 'projects.json');

/** An entry that names no folder hides nothing: a work in its usual place is found without one. */
const isWhole = ({ id, folderPath }: ProjectIndexEntry): boolean =>
  isPathSegment(id) && isFilledText(folderPath);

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
  return (await readJsonList<ProjectIndexEntry>(indexPath())).filter(isWhole);
}

/** Projects are made, changed and deleted one at a time. */
export const changingProjects = <T>(change: () => Promise<T>): Promise<T> =>
  inTurn(indexPath(), change);

/** Replaces the index by what `change` makes of it; only while projects are being changed. */
export async function changeProjectIndex(
  change: (entries: readonly ProjectIndexEntry[]) => readonly ProjectIndexEntry[],
): Promise<void> {
  const entries = await readListToChange<ProjectIndexEntry>(indexPath());
  await writeJsonFileAtomically(indexPath(), change(entries.filter(isWhole)));
}

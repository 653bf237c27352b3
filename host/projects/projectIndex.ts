import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { inTurn } from '../../shared/inTurn';
import { isFilledText } from '../../shared/jsonValues';
import { desktop } from '../desktop/port';
import { fileExists } from '../disk/existence';
import { readJsonList, readListToChange, writeJsonFileAtomically } from '../disk/jsonFiles';
import { createSettler } from './copiedHome';
import { ensureUserWorkspace, workspaceFolder } from './dataRoots';
import type { FolderMarks } from './folderMark';
import { isPathSegment } from './projectId';
import { seedProjectStateRoots, usualProjectStateRoot } from './stateRoots';

export interface ProjectIndexEntry extends FolderMarks {
  readonly id: string;
  readonly folderPath: string;
  /** Absent in entries of older versions, as the next one is. */
  readonly stateRoot?: string;
  /** The home in which the entry was written: in a copy of it, the work lies elsewhere. */
  readonly home?: string;
}

const indexPath = (): string => join(workspaceFolder(), 'projects.json');

/** What stood in the index last, but for the order: nothing else tells where an author's folders lie. */
const copyPath = (): string => join(workspaceFolder(), 'projects.copy.json');

type Entries = readonly ProjectIndexEntry[];

/** An entry that names no folder hides nothing: a work in its usual place is found without one. */
const isWhole = ({ id, folderPath }: ProjectIndexEntry): boolean =>
  isPathSegment(id) && isFilledText(folderPath);

const readCopy = async (): Promise<Entries> => (await readJsonList(copyPath())) ?? [];

/** As its next writer may build on it; one that is damaged or lost is made anew from its copy. */
const readToChange = async (): Promise<Entries> => {
  const entries = await readListToChange<ProjectIndexEntry>(indexPath(), '项目列表');
  return (entries ?? (await readCopy())).filter(isWhole);
};

function hasSameEntries(before: Entries, after: Entries): boolean {
  const known = new Map(before.map((entry) => [entry.id, entry]));
  return (
    before.length === after.length &&
    after.every((entry) => isDeepStrictEqual(known.get(entry.id), entry))
  );
}

async function keepCopy(before: Entries, after: Entries): Promise<void> {
  // Every save of a document moves its work to the head: that alone is worth no second file.
  if (hasSameEntries(before, after) && (await fileExists(copyPath()))) return;
  await writeJsonFileAtomically(copyPath(), after).catch(() => {});
}

/** The entries as they hold in this home, which may be a copy of the one that they were written in. */
async function settleIn(entries: Entries): Promise<Entries> {
  const home = desktop.app.getPath('home');
  const { projectsPath } = await ensureUserWorkspace();
  const settle = createSettler({ home, projectsPath, usualStateRoot: usualProjectStateRoot });
  // Older versions did not note where the records lay: beside those of all other works.
  const known = entries.find((entry) => entry.stateRoot?.endsWith(entry.id));
  const usual = known?.stateRoot?.slice(0, -known.id.length);
  return Promise.all(
    entries.map(async (entry) => {
      const { id, folderPath, stateRoot = usual && usual + id } = entry;
      if (entry.home === home || !stateRoot) return entry;
      return { ...entry, ...(await settle(id, { folderPath, stateRoot })) };
    }),
  );
}

async function startIndex(): Promise<void> {
  const before = await readToChange();
  const entries = await settleIn(before);
  const isWritten = hasSameEntries(before, entries) && (await fileExists(indexPath()));
  if (!isWritten) await writeJsonFileAtomically(indexPath(), entries);
  // The last host may have ended between the two files, and an older version writes only the first.
  await keepCopy(await readCopy().catch(() => []), entries);
  seedProjectStateRoots(entries);
}

let seeding: Promise<void> | undefined;

/**
 * Learns from the index where each project keeps its records. Pages may ask before that is known,
 * so whoever resolves a state root waits for this first.
 */
export function initializeProjectIndex(): Promise<void> {
  seeding ??= startIndex().catch((error) => {
    seeding = undefined;
    throw error;
  });
  return seeding;
}

export async function readProjectIndex(): Promise<Entries> {
  await initializeProjectIndex();
  const entries = await readJsonList<ProjectIndexEntry>(indexPath());
  return (entries ?? (await readCopy())).filter(isWhole);
}

/** Projects are made, changed and deleted one at a time. */
export const changingProjects = <T>(change: () => Promise<T>): Promise<T> =>
  inTurn(indexPath(), change);

/** Replaces the index by what `change` makes of it; only while projects are being changed. */
export async function changeProjectIndex(change: (entries: Entries) => Entries): Promise<void> {
  await initializeProjectIndex();
  const before = await readToChange();
  const after = change(before);
  await writeJsonFileAtomically(indexPath(), after);
  await keepCopy(before, after);
}

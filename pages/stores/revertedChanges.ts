import { listOf } from '../../shared/jsonValues';
import { readJsonEntry, writeEntry } from './pageStorage';

const STORAGE_KEY = 'inkloom.revertedFileChanges';
const MOST_KEPT = 100;

/** The replies whose changes the author has taken back. They can be applied again, also tomorrow. */
export const readRevertedChanges = (): ReadonlySet<string> =>
  new Set(listOf(readJsonEntry(STORAGE_KEY)).filter((key) => typeof key === 'string'));

export const storeRevertedChanges = (keys: ReadonlySet<string>): void =>
  writeEntry(STORAGE_KEY, JSON.stringify([...keys].slice(-MOST_KEPT)));

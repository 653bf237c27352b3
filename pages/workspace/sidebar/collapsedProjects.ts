import { listOf } from '../../../shared/jsonValues';
import { readJsonEntry, writeEntry } from '../../stores/pageStorage';

const STORAGE_KEY = 'quenda:collapsedProjectIds';

export const readCollapsedProjectIds = (): ReadonlySet<string> =>
  new Set(listOf(readJsonEntry(STORAGE_KEY)).filter((id) => typeof id === 'string'));

export const storeCollapsedProjectIds = (ids: ReadonlySet<string>): void =>
  writeEntry(STORAGE_KEY, JSON.stringify([...ids]));

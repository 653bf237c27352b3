import type { ProjectFileChange } from '../../shared/records/file';
import type { RunEvent } from '../../shared/records/runEvent';

export type FileChangeBatch = readonly ProjectFileChange[];

const fileChangeEvents = (events: readonly RunEvent[] = []) =>
  events.flatMap((event) => (event.type === 'file-change' ? [event] : []));

/** Every change of a file that a run has reported as its own. */
export const changesOf = (events?: readonly RunEvent[]): ProjectFileChange[] =>
  fileChangeEvents(events).flatMap(({ changes }) => changes);

export const pathsOf = (changes: FileChangeBatch): string[] => [
  ...new Set(changes.map(({ path }) => path)),
];

export const changedPathsOf = (events?: readonly RunEvent[]): string[] =>
  changesOf(events).map(({ path }) => path);

/** Files that changed while the run worked, without anyone knowing whose change it was. */
export const unattributedChangeCount = (events?: readonly RunEvent[]): number =>
  fileChangeEvents(events).reduce((sum, { unattributedCount = 0 }) => sum + unattributedCount, 0);

/** What became of these files; an older record tells only how many they are. */
export const unattributedChangesOf = (events?: readonly RunEvent[]): ProjectFileChange[] =>
  fileChangeEvents(events).flatMap(({ unattributedChanges = [] }) => unattributedChanges);

/** Whoever made them: the pages follow what became of the files. */
export const allChangesOf = (events?: readonly RunEvent[]): ProjectFileChange[] => [
  ...changesOf(events),
  ...unattributedChangesOf(events),
];

import { isImagePath } from '../../shared/fileKinds';
import type { ProjectFileChange } from '../../shared/records/file';
import type { RunEvent } from '../../shared/records/runEvent';
import { countDiffLines, type LineCounts } from './diffLines';

/** Everything that one reply changed in one file. */
export interface TouchedFile extends LineCounts {
  readonly path: string;
  readonly changes: readonly ProjectFileChange[];
}

const fileChangeEvents = (events: readonly RunEvent[] = []) =>
  events.flatMap((event) => (event.type === 'file-change' ? [event] : []));

/** Every change of a file that a run has reported. */
export const changesOf = (events?: readonly RunEvent[]): ProjectFileChange[] =>
  fileChangeEvents(events).flatMap(({ changes }) => changes);

export const changedPathsOf = (events?: readonly RunEvent[]): string[] =>
  changesOf(events).map(({ path }) => path);

export function groupChangesByPath(changes: readonly ProjectFileChange[]): TouchedFile[] {
  const files = new Map<string, TouchedFile>();
  for (const change of changes) {
    const { additions, deletions } = countDiffLines(change.diff);
    const file = files.get(change.path);
    files.set(change.path, {
      path: change.path,
      additions: (file?.additions ?? 0) + additions,
      deletions: (file?.deletions ?? 0) + deletions,
      changes: [...(file?.changes ?? []), change],
    });
  }
  return [...files.values()];
}

/** The documents that a reply changed. Pictures have a place of their own. */
export const summarizeFileChanges = (events?: readonly RunEvent[]): TouchedFile[] =>
  groupChangesByPath(changesOf(events).filter(({ path }) => !isImagePath(path)));

/** Files that changed while the run worked, without anyone knowing whose change it was. */
export const unattributedChangeCount = (events?: readonly RunEvent[]): number =>
  fileChangeEvents(events).reduce((sum, { unattributedCount = 0 }) => sum + unattributedCount, 0);

const ACTION_LABELS = { create: '新增', delete: '删除', modify: '修改' } as const;

export const fileActionLabel = (action: ProjectFileChange['action']): string =>
  ACTION_LABELS[action];

export function changeActionLabel({ changes }: Pick<TouchedFile, 'changes'>): string {
  const has = (action: ProjectFileChange['action']) =>
    changes.some((change) => change.action === action);
  return fileActionLabel(has('create') ? 'create' : has('delete') ? 'delete' : 'modify');
}

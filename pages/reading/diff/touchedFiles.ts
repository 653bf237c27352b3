import { isImagePath } from '../../../shared/fileKinds';
import { groupBy } from '../../../shared/groupBy';
import { sumOf } from '../../../shared/numbers';
import type { ProjectFileChange } from '../../../shared/records/file';
import type { RunEvent } from '../../../shared/records/runEvent';
import { changesOf } from '../../stores/fileChanges';
import { compareTexts, type DiffTexts, isBlank } from './sideBySide';

export interface LineCounts {
  readonly additions: number;
  readonly deletions: number;
}

export const countsOf = (files: readonly LineCounts[]): LineCounts => ({
  additions: sumOf(files, ({ additions }) => additions),
  deletions: sumOf(files, ({ deletions }) => deletions),
});

/** Everything that one reply changed in one file. */
export interface TouchedFile extends LineCounts {
  readonly path: string;
  readonly changes: readonly ProjectFileChange[];
}

/** The lines that have changed, as a reader would count them. */
export function countChangedLines(texts: DiffTexts): LineCounts {
  const lines = compareTexts(texts)
    .flat()
    .filter(({ content }) => !isBlank(content));
  return {
    additions: lines.filter(({ kind }) => kind === 'insert').length,
    deletions: lines.filter(({ kind }) => kind === 'delete').length,
  };
}

/** Long chapters take a while to compare, and a thread draws its cards again and again. */
const counted = new WeakMap<ProjectFileChange, LineCounts>();

function countOnce(change: ProjectFileChange): LineCounts {
  const counts = counted.get(change) ?? countChangedLines(change);
  counted.set(change, counts);
  return counts;
}

export const groupChangesByPath = (changes: readonly ProjectFileChange[]): TouchedFile[] =>
  Array.from(
    groupBy(changes, ({ path }) => path),
    ([path, own]) => ({ path, changes: own, ...countsOf(own.map(countOnce)) }),
  );

/** The documents that a reply changed, and the pictures that it deleted. Others have a place of their own. */
export const summarizeFileChanges = (events?: readonly RunEvent[]): TouchedFile[] =>
  groupChangesByPath(
    changesOf(events).filter(({ action, path }) => action === 'delete' || !isImagePath(path)),
  );

const ACTION_LABELS = { create: '新增', delete: '删除', modify: '修改' } as const;

export const fileActionLabel = (action: ProjectFileChange['action']): string =>
  ACTION_LABELS[action];

export function changeActionLabel({ changes }: Pick<TouchedFile, 'changes'>): string {
  const has = (action: ProjectFileChange['action']) =>
    changes.some((change) => change.action === action);
  return fileActionLabel(has('create') ? 'create' : has('delete') ? 'delete' : 'modify');
}

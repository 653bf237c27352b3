import { isAbsolute } from 'node:path';
import { isRecord, listOf, parseJson } from '../../../shared/jsonValues';
import { normalizeRelativeProjectPathForComparison, withSlashes } from '../../../shared/paths';
import type { ProjectFileChange } from '../../../shared/records/file';
import { type RunEvent, traceItemsOf } from '../../../shared/records/runEvent';
import { isInside, toProjectRelative } from '../../disk/projectPaths';
import type { Authorship } from '../../workspace/whoWrote';

/** Tools that say in their input which files they write. */
const WRITE_TOOLS: ReadonlySet<string | undefined> = new Set([
  'write',
  'edit',
  'apply_patch',
  'file_write',
]);

function namedPaths(input: string | undefined): string[] {
  const value = parseJson(input ?? '');
  if (!isRecord(value)) return [];
  const changed = listOf(value.changes).map((change) => isRecord(change) && change.path);
  return [value.path, value.file, value.filePath, ...listOf(value.paths), ...changed]
    .filter((path): path is string => typeof path === 'string')
    .map((path) => path.trim())
    .filter(Boolean);
}

function toProjectPath(path: string, folder: string): string {
  const root = `${withSlashes(folder).replace(/\/+$/, '')}/`;
  if (withSlashes(path).toLowerCase().startsWith(root.toLowerCase())) {
    return path.slice(root.length);
  }
  return isAbsolute(path) && isInside(folder, path) ? toProjectRelative(folder, path) : path;
}

/** The files that a run says it wrote, in comparison form. */
export function collectParentWrittenProjectPaths(
  events: readonly RunEvent[],
  project: { readonly folderPath: string },
): ReadonlySet<string> {
  const paths = traceItemsOf(events)
    .filter(
      ({ kind, toolName, isRefused }) =>
        kind === 'tool-call' && WRITE_TOOLS.has(toolName) && !isRefused,
    )
    .flatMap(({ input }) => namedPaths(input))
    .map((path) => toProjectPath(path, project.folderPath));
  return new Set(paths.map(normalizeRelativeProjectPathForComparison));
}

export interface RunChanges {
  readonly changes: readonly ProjectFileChange[];
  /** Files that changed at the same time, but may be another run's. */
  readonly unattributedCount: number;
  readonly unattributedChanges: readonly ProjectFileChange[];
}

/**
 * Conversations of one project share its folder. When another run was at work at the same time, a
 * run keeps the changes that it names itself. Nobody can tell whose the others are: they are told apart.
 * So is what changed while the run did nothing, since an undo would take the author's words along.
 */
export function attributeProjectFileChanges(
  changes: readonly ProjectFileChange[],
  whoWrote: (change: ProjectFileChange) => Authorship,
): RunChanges {
  const own: ProjectFileChange[] = [];
  const unattributedChanges: ProjectFileChange[] = [];
  for (const change of changes) {
    const { isOwn, hasOtherWriter, isPartlyUnseen, writtenHash, isBesideCommand } =
      whoWrote(change);
    (isOwn ? own : unattributedChanges).push({
      ...change,
      ...(hasOtherWriter && { hasOtherWriter }),
      ...(isPartlyUnseen && { isPartlyUnseen }),
      ...(writtenHash && { writtenHash }),
      // A new file goes away as a whole, and its author is told so.
      ...(isBesideCommand && change.action !== 'create' && { isBesideCommand }),
    });
  }
  return {
    changes: own,
    unattributedCount: new Set(unattributedChanges.map(({ path }) => path)).size,
    unattributedChanges,
  };
}

import { randomUUID } from 'node:crypto';
import type { ProjectFileChange } from '../../shared/records/file';
import type { ProjectRecord } from '../../shared/records/project';
import { inNameOrder } from '../../shared/sorting';
import { createBreather } from '../breathe';
import { diffText } from './diffText';
import { type ProjectFileSnapshot, snapshotProjectFiles } from './snapshots';
import type { FileDigest } from './threads/digests';

const ACTIONS = ['create', 'modify', 'delete'] as const;

/** The text of one side of a change: empty where there is no file, none for what is no text. */
const textOf = (digest: FileDigest | undefined): string | undefined =>
  digest ? digest.text && Buffer.from(digest.text.buffer).toString() : '';

/** What became of one file; none when it is as it was. */
function describeChange(
  path: string,
  before: FileDigest | undefined,
  after: FileDigest | undefined,
): ProjectFileChange | undefined {
  if (before?.hash === after?.hash) return undefined;
  const [previousContent, nextContent] = [textOf(before), textOf(after)];
  const hasTexts = previousContent !== undefined && nextContent !== undefined;
  return {
    id: randomUUID(),
    action: !before ? 'create' : after ? 'modify' : 'delete',
    path,
    diff: hasTexts ? diffText(previousContent, nextContent) : undefined,
    previousContent: before && previousContent,
    nextContent: after && nextContent,
    nextHash: after?.hash,
    status: 'applied',
  };
}

/** Another program may hold a file for a moment: what was not seen is neither new nor deleted. */
function findUnread(...snapshots: readonly ProjectFileSnapshot[]): (path: string) => boolean {
  const places = snapshots
    .flatMap((snapshot) => [...snapshot])
    .flatMap(([place, digest]) => (digest ? [] : [place]));
  const isFolder = (place: string) => place === '' || place.endsWith('/');
  return (path) =>
    places.some((place) => (isFolder(place) ? path.startsWith(place) : path === place));
}

/** What happened to the author's files since a snapshot: new ones, then changed, then deleted. */
export async function detectProjectFileChanges(
  project: ProjectRecord,
  before: ProjectFileSnapshot,
): Promise<ProjectFileChange[]> {
  const after = await snapshotProjectFiles(project, before);
  const isUnread = findUnread(before, after);
  const breathe = createBreather();
  const changes: ProjectFileChange[] = [];
  for (const path of new Set([...after.keys(), ...before.keys()])) {
    const change = describeChange(
      path,
      before.get(path) ?? undefined,
      after.get(path) ?? undefined,
    );
    if (change && !isUnread(path)) changes.push(change);
    await breathe();
  }
  return inNameOrder(changes, ({ path }) => path).sort(
    (a, b) => ACTIONS.indexOf(a.action) - ACTIONS.indexOf(b.action),
  );
}

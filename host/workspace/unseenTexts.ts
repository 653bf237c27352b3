import { createHash } from 'node:crypto';
import { stat } from 'node:fs/promises';
import { join } from 'node:path';
import { isEditableTextPath } from '../../shared/fileKinds';
import type { ProjectFileChange } from '../../shared/records/file';
import type { ProjectRecord } from '../../shared/records/project';
import { type RunEvent, traceItemsOf } from '../../shared/records/runEvent';
import { REFERENCE_FOLDER, SKILL_DRAFTS_FOLDER } from '../../shared/wordCounts';
import { textBefore } from './diffText';
import { listFiles } from './fileListing';
import { groupMoves } from './groupMoves';
import { isWrittenAlone, ownChangesIn } from './ownChanges';
import { snapshotFiles } from './snapshots';

export function hashBefore(change: ProjectFileChange): string | undefined {
  const text = change.previousHash === undefined ? textBefore(change) : undefined;
  return text === undefined ? change.previousHash : createHash('sha256').update(text).digest('hex');
}

/** The texts that a run has read as a whole, by their files. */
function textsRead(events: readonly RunEvent[]): ReadonlyMap<string, readonly string[]> {
  const read = new Map<string, string[]>();
  for (const event of events) {
    if (event.type !== 'read') continue;
    for (const [index, path] of event.paths.entries()) {
      const hash = event.hashes?.[index];
      if (hash) read.set(path, [...(read.get(path) ?? []), hash]);
    }
  }
  return read;
}

/** Whether a run has written a text as a whole: by a command that holds it, or a patch that tells its digest. */
const hasWritten = (events: readonly RunEvent[], { nextContent, nextHash }: ProjectFileChange) =>
  traceItemsOf(events).some(({ toolName, input }) => {
    const mark = toolName === 'exec' ? nextContent?.trim() : nextHash;
    return mark && input?.includes(mark);
  });

const GONE = 'gone';
const UNSEEN = 'unseen';

/**
 * How an agent came to know a text: it has read all of it, which has this digest, or has said all of it. Else it has only
 * changed what it `found`.
 */
export type Learnt = string | { readonly found?: string; readonly left: string };

interface KnownTexts {
  /** By its files, the digest of the text that an agent knows last. */
  readonly last: ReadonlyMap<string, string | undefined>;
  /** How it came to know what it remembers of them, also by their earlier names. */
  readonly learnt: ReadonlyMap<string, readonly Learnt[]>;
}

/**
 * The text of each file that an agent knows from its runs, by its digest. Where it changed or moved a file without
 * reading it, it knows none: a name replaced in all chapters, or their new numbers, tell nobody what stands in them.
 */
function textsKnown(runs: readonly (readonly RunEvent[])[]): KnownTexts {
  const known = new Map<string, string | undefined>();
  const learnt = new Map<string, readonly Learnt[]>();
  for (const events of runs) {
    const read = textsRead(events);
    const isKnown = (path: string, hash: string | undefined) =>
      // What an older record cannot tell counts as known.
      hash === undefined || known.get(path) === hash || read.get(path)?.includes(hash);
    const changes = ownChangesIn(events);
    const strange = new Set(
      changes.filter((one) => !isWrittenAlone(one) || !isKnown(one.path, hashBefore(one))),
    );
    const said = new Set(changes.filter((change) => hasWritten(events, change)));
    const hasMoved = changes.some(({ action }) => action === 'delete');
    const moves = strange.size > 0 || hasMoved ? groupMoves(changes) : undefined;
    const textLeft = (change: ProjectFileChange) => {
      const { path, action, nextHash } = change;
      if (action === 'delete') return GONE;
      const isRead = nextHash !== undefined && read.get(path)?.includes(nextHash);
      const isSeen =
        isKnown(path, nextHash) ||
        !moves?.get(change)?.some((moved) => strange.has(moved)) ||
        said.has(change);
      return isRead || (isSeen && isWrittenAlone(change)) ? nextHash : UNSEEN;
    };
    const learn = (path: string, how: Learnt) =>
      learnt.set(path, [...(learnt.get(path) ?? []), how]);
    for (const [path, hashes] of read) for (const hash of hashes) learn(path, hash);
    for (const change of changes) {
      const { path, action, nextHash = '', nextContent: left, writtenHash } = change;
      if (left === undefined) continue;
      const isFrom = (one: ProjectFileChange) => one.action === 'delete' && one.path !== path;
      const from = action === 'create' ? moves?.get(change)?.find(isFrom) : change;
      // What it gives another name, it still knows.
      if (action === 'create') learnt.set(path, learnt.get(from?.path ?? '') ?? []);
      if (writtenHash) learn(path, writtenHash);
      else if (said.has(change) || read.get(path)?.includes(nextHash)) learn(path, { left });
      else learn(path, { found: from && textBefore(from), left });
    }
    const left = changes.map((change) => [change.path, textLeft(change)] as const);
    for (const [path, hashes] of read) known.set(path, hashes.at(-1));
    for (const [path, text] of left) known.set(path, text);
  }
  return { last: known, learnt };
}

/** What stood in each file before the last run that changed it, by its digest. */
const textsBefore = (
  runs: readonly (readonly RunEvent[])[],
): ReadonlyMap<string, string | undefined> =>
  // Of several changes in one run, the first has found what was there.
  new Map(
    runs
      .flatMap((events) => ownChangesIn(events).toReversed())
      .map((change) => [change.path, hashBefore(change)]),
  );

/**
 * The documents that were written since. Results of reference books come in by the dozen, each time into a folder
 * of their own: they are nobody's newer text, and would hide a chapter that is.
 */
export async function textsWrittenSince(projectId: string, begun: string): Promise<string[]> {
  const files = await listFiles(projectId, '', false, true);
  const isDocument = (path: string) =>
    isEditableTextPath(path) && !path.startsWith(`${REFERENCE_FOLDER}/`);
  return files.flatMap(({ kind, path, updatedAt }) =>
    kind === 'file' && updatedAt >= begun && isDocument(path) ? path : [],
  );
}

/** A text that an agent does not know as it is now; without a time once it is gone. */
export interface UnseenText {
  readonly path: string;
  readonly since?: Date;
  /** It is what it was before the agent last changed it. */
  readonly isTakenBack: boolean;
  /** How the agent came to know what it remembers of it. */
  readonly learnt?: readonly Learnt[];
}

/**
 * The texts that an agent may remember as they were. It may have read any document since it began, by a command
 * that nobody can foresee. So whatever has been written since then counts, but for what it certainly knows.
 */
export async function listUnseenTexts(
  project: ProjectRecord,
  runs: readonly (readonly RunEvent[])[],
  begun: string,
): Promise<UnseenText[]> {
  // A skill's draft concerns the conversation that writes it, and that one knows it.
  const written = (await textsWrittenSince(project.id, begun)).filter(
    (path) => !path.startsWith(`${SKILL_DRAFTS_FOLDER}/`),
  );
  const unseen = written.map((path) => [path, UNSEEN] as const);
  const { last, learnt } = textsKnown(runs);
  const changed = await listChanged(project, runs, new Map([...unseen, ...last]));
  return changed.map((text) => ({ ...text, learnt: learnt.get(text.path) }));
}

/**
 * The texts that others have changed after a run of the conversation, also where a later run has gone on with them.
 * Whoever only hears what was said there takes its replies for true, and would do again what the author has taken
 * back.
 */
export function listRewrittenTexts(
  project: ProjectRecord,
  runs: readonly (readonly RunEvent[])[],
): Promise<UnseenText[]> {
  const left = new Map<string, string | undefined>();
  for (const change of ownChangesIn(runs.flat())) {
    const { path, action, nextHash } = change;
    const known = left.get(path);
    const before = action === 'create' ? GONE : hashBefore(change);
    const isAsLeft = known === undefined || before === undefined || known === before;
    const text = isAsLeft ? nextHash : UNSEEN;
    left.set(path, action === 'delete' ? GONE : text);
  }
  return listChanged(project, runs, left);
}

/** The files that hold another text than the known one: the newest first, what is gone last. */
async function listChanged(
  project: ProjectRecord,
  runs: readonly (readonly RunEvent[])[],
  known: ReadonlyMap<string, string | undefined>,
): Promise<UnseenText[]> {
  const before = textsBefore(runs);
  const now = await snapshotFiles(project, [...known.keys()]);
  const changed = [...known].filter(
    ([path, text]) => text !== undefined && text !== (now.get(path)?.hash ?? GONE),
  );
  const dated = changed.map(async ([path]) => {
    const details = await stat(join(project.folderPath, path)).catch(() => undefined);
    const text = now.get(path)?.hash;
    const isTakenBack = text !== undefined && text === before.get(path);
    return { path, since: details?.mtime, isTakenBack };
  });
  return (await Promise.all(dated)).sort((a, b) => Number(b.since ?? 0) - Number(a.since ?? 0));
}

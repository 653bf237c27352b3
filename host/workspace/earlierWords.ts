import { joinTexts } from '../../shared/joinTexts';
import type { ProjectFileChange } from '../../shared/records/file';
import type { ProjectRecord } from '../../shared/records/project';
import type { RunEvent } from '../../shared/records/runEvent';
import { trimmedLines } from '../../shared/textLikeness';
import { readRemoved } from '../projects/keptForUndo';
import { textBefore } from './diffText';
import { ownChangesIn } from './ownChanges';
import { snapshotFiles } from './snapshots';
import { hashBefore, type UnseenText } from './unseenTexts';
import { unreadBy } from './whoWrote';

/*
 * An agent has in its thread what it has read and written, and may write a chapter anew from there, though it was told that
 * its author has gone on in it since its last answer. So these words are followed as if they were saved beside it.
 */

/** An author goes on from one of the last texts. In a month of answers, a novel may have had hundreds. */
const LAST = 6;

/** The texts before and after some changes, by their digests. */
function textsTold(changes: readonly ProjectFileChange[]) {
  const told = new Map<string | undefined, string | undefined>();
  for (const change of changes) {
    told.set(change.nextHash, change.nextContent).set(hashBefore(change), textBefore(change));
  }
  return told;
}

/** How many lines only one of two texts has. */
function distance(one: string, other: string): number {
  const [lines, others] = [new Set(trimmedLines(one)), new Set(trimmedLines(other))];
  const shared = [...lines].filter((line) => others.has(line)).length;
  return lines.size + others.size - 2 * shared;
}

/** The text from which its author has gone on: of those that the agent knows, the nearest, the last of equal ones. */
const nearestTo = (text: string, versions: readonly string[]): string | undefined =>
  versions.includes(text)
    ? text
    : versions
        .toReversed()
        .map((version) => ({ version, far: distance(version, text) }))
        .sort((a, b) => a.far - b.far)[0]?.version;

export async function followEarlierWords(
  project: ProjectRecord,
  runId: string,
  runs: readonly (readonly RunEvent[])[],
  unseen: readonly UnseenText[],
  request: string,
): Promise<void> {
  const paths = new Set(unseen.map(({ path }) => path));
  const changes = ownChangesIn(runs.flat());
  const now = await snapshotFiles(project, [...paths]);
  for (const { path, known = [] } of unseen) {
    const text = Buffer.from(now.get(path)?.text ?? '').toString();
    if (!text) continue;
    const recent = changes.filter((change) => change.path === path).slice(-LAST);
    const told = textsTold(recent);
    const versions = await Promise.all(
      [...known]
        .slice(-LAST)
        .map(async (hash) => told.get(hash) ?? (await readRemoved(project.id, hash))),
    );
    const texts = versions.flatMap((version) => version?.toString() ?? []);
    // What it has put among words that it had not read, it knows as well.
    for (const change of recent) {
      const [found, left] = [textBefore(change), change.nextContent];
      if (!found || !left || texts.includes(left)) continue;
      const seen = nearestTo(found, texts);
      const joined = seen && joinTexts(found, seen, left);
      if (joined) texts.push(joined);
    }
    const before = nearestTo(text, texts);
    if (before) unreadBy(project.id, runId)?.onWrittenBefore(path, before, text, request);
  }
}

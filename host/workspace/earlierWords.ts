import { joinTexts } from '../../shared/joinTexts';
import type { ProjectRecord } from '../../shared/records/project';
import { readRemoved } from '../projects/keptForUndo';
import { snapshotFiles } from './snapshots';
import type { Learnt, UnseenText } from './unseenTexts';
import { unreadBy } from './whoWrote';

/*
 * An agent has in its thread what it has read and written, and may write a chapter anew from there, though it was told that
 * its author has gone on in it since its last answer. So these words are followed as if they were saved beside it.
 */

/** What an agent remembers of a document: the text that it knew last as a whole, with what it has changed there since. */
async function recall(projectId: string, learnt: readonly Learnt[]): Promise<string | undefined> {
  const isWhole = (how: Learnt) => typeof how === 'string' || how.found === undefined;
  const [first, ...changes] = learnt.slice(learnt.findLastIndex(isWhole));
  if (first === undefined || !isWhole(first)) return undefined;
  let text =
    typeof first === 'string' ? `${(await readRemoved(projectId, first)) ?? ''}` : first.left;
  let found: string | undefined;
  for (const [index, how] of changes.entries()) {
    if (typeof how === 'string') continue;
    found ??= how.found ?? '';
    const next = changes[index + 1];
    // Where nobody else has written in between, several changes are one.
    if (typeof next === 'object' && next.found === how.left) continue;
    text = joinTexts(found, text, how.left) ?? text;
    found = undefined;
  }
  return text || undefined;
}

export async function followEarlierWords(
  { id, folderPath }: ProjectRecord,
  runId: string,
  unseen: readonly UnseenText[],
  request: string,
): Promise<void> {
  const now = await snapshotFiles(
    { folderPath },
    unseen.map(({ path }) => path),
  );
  for (const { path, learnt = [] } of unseen) {
    const text = `${Buffer.from(now.get(path)?.text ?? '')}`;
    const known = text && (await recall(id, learnt));
    if (known) unreadBy(id, runId)?.onWrittenBefore(path, known, text, request);
  }
}

import { diffPatch, type IStrippedPatchRes, patch } from 'node-diff3';
import { TELLING_LENGTH } from './textLikeness';

/*
 * How two texts that began as one become one again. Say an author writes on in a chapter while the agent gives its hero
 * another name:
 *
 *   it was        林川没有接话。他走了。
 *   the author    林川没有接话。钟声响了。他走了。
 *   the agent     陆渊没有接话。他走了。
 *   it becomes    陆渊没有接话。钟声响了。他走了。
 *
 * What one has changed finds its place by what stands beside it: among the paragraphs, or among the sentences where both
 * have changed one paragraph. A sentence with some other words, as the first one here, still is a place. Where another
 * text has come instead, or anything else leaves a doubt, the two do not become one, and the author is asked.
 */

/** A break belongs to what follows it: breaks are everywhere, and nothing is found by them. */
const PARAGRAPHS = /(?<![\r\n])(?=[\r\n])/;
const SENTENCES = /(?<![\r\n])(?=[\r\n])|(?<=[。！？])/;

const beginsParagraph = (part: string): boolean => /^[\r\n]/.test(part);

/** Neighbouring characters, since Chinese leaves no spaces between words. */
const pairsIn = (text: string): ReadonlySet<string> =>
  new Set(Array.from(text.slice(1), (_, at) => text.slice(at, at + 2)));

/** Whether a part still says some of what it said. Two that have nothing to do with each other share hardly a tenth. */
function isReworded(old = '', now = ''): boolean {
  if (beginsParagraph(old) !== beginsParagraph(now)) return false;
  const [before, after] = [pairsIn(old.trim()), pairsIn(now.trim())];
  const shared = [...before].filter((pair) => after.has(pair)).length;
  return shared > 0 && shared * 4 >= Math.min(before.size, after.size);
}

interface Change extends IStrippedPatchRes<string> {
  /** What stands there first, and last, can still be known by what was there before. */
  readonly beginsAsBefore: boolean;
  readonly endsAsBefore: boolean;
  /** Something was added or taken away, also on an empty line, and has its place only beside other parts. */
  readonly isUneven: boolean;
}

function changeOf(offset: number, old: readonly string[], chunk: string[]): Change {
  const beginsAsBefore = isReworded(old[0], chunk[0]);
  const isOne = old.length === 1 && chunk.length === 1;
  return {
    beginsAsBefore,
    endsAsBefore: isOne ? beginsAsBefore : isReworded(old.at(-1), chunk.at(-1)),
    isUneven: old.length !== chunk.length || old.join('').trim() === '',
    buffer1: { offset, length: old.length },
    buffer2: { chunk },
  };
}

/** Where as many parts stand as before, each is a change of its own. */
const changesOf = (before: readonly string[], after: readonly string[]): Change[] =>
  diffPatch(before, after).flatMap(({ buffer1: { offset, chunk: old }, buffer2: { chunk } }) =>
    old.length === chunk.length
      ? old.map((part, i) => changeOf(offset + i, [part], chunk.slice(i, i + 1)))
      : changeOf(offset, old, chunk),
  );

/** Whether another change has done the same there, and perhaps gone on from it. */
const isPartOf = ({ buffer1, buffer2: { chunk } }: Change, other: Change | undefined): boolean =>
  other?.buffer1.offset === buffer1.offset &&
  other.buffer1.length === buffer1.length &&
  (chunk.length > 0 || other.buffer2.chunk.length === 0) &&
  chunk.every((part, i) => part === other.buffer2.chunk[i]);

function joinParts(border: RegExp, before: string, ...both: readonly string[]): string | undefined {
  const partsOf = (text: string) => `\n${text}`.split(border);
  const parts = partsOf(before);
  const inOrder = both
    .flatMap((text) => changesOf(parts, partsOf(text)))
    .sort(
      ({ buffer1: a, buffer2: one }, { buffer1: b, buffer2: other }) =>
        a.offset - b.offset || a.length - b.length || one.chunk.length - other.chunk.length,
    );
  // What both have done counts once.
  const changes = inOrder.filter((change, i) => !isPartOf(change, inOrder[i + 1]));
  const isInDoubt = changes.some((change, i) => {
    const last = changes[i - 1];
    if (!last) return false;
    const distance = change.buffer1.offset - last.buffer1.offset - last.buffer1.length;
    const isKnown = last.endsAsBefore || change.beginsAsBefore;
    return distance < 0 || (distance === 0 && !isKnown && (last.isUneven || change.isUneven));
  });
  return isInDoubt ? undefined : patch(parts, changes).join('').slice(1);
}

/** How often each sentence stands in a text, but for those that may come again anywhere. */
function countSentences(text: string): ReadonlyMap<string, number> {
  const counts = new Map<string, number>();
  for (const sentence of text.split(SENTENCES).map((part) => part.trim())) {
    if (sentence.length >= TELLING_LENGTH) counts.set(sentence, (counts.get(sentence) ?? 0) + 1);
  }
  return counts;
}

/** Whether a sentence that both have moved, or deleted, stands there twice, or nowhere. */
function isMiscounted(joined: string, ...both: readonly string[]): boolean {
  const [now, ...theirs] = [joined, ...both].map(countSentences);
  const sentences = new Set(theirs.flatMap((counts) => [...counts.keys()]));
  return [...sentences].some((sentence) => {
    const counts = theirs.map((its) => its.get(sentence) ?? 0);
    const count = now?.get(sentence) ?? 0;
    return count < Math.min(...counts) || count > Math.max(...counts);
  });
}

/** A text with what two have changed in it, if that leaves no doubt. */
export function joinTexts(before: string, own: string, others: string): string | undefined {
  if (others === before) return own;
  const joined =
    joinParts(PARAGRAPHS, before, own, others) ?? joinParts(SENTENCES, before, own, others);
  return joined === undefined || isMiscounted(joined, own, others) ? undefined : joined;
}

import { diffPatch } from 'node-diff3';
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
 * have changed one paragraph, or in one sentence, which many leave half written. A sentence with some other words, as the
 * first one here, still is a place. Where another text has come instead, or anything else leaves a doubt, the two do not
 * become one, and the author is asked.
 */

/** A break belongs to what follows it: breaks are everywhere, and nothing is found by them. */
const PARAGRAPHS = /(?<![\r\n])(?=[\r\n])/;
const SENTENCES = /(?<![\r\n])(?=[\r\n])|(?<=[。！？])/;

const beginsParagraph = (part: string): boolean => /^[\r\n]/.test(part);

/** What stands before the first word of a part. */
const edgeOf = (part: string): string => /^[^\p{L}\p{N}\p{P}]*/u.exec(part)?.[0] ?? '';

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

/** How many letters two texts have in common before and behind the place where they differ. */
export function changeBetween(old: string, text: string) {
  const shorter = Math.min(old.length, text.length);
  let head = 0;
  while (head < shorter && old[head] === text[head]) head += 1;
  let tail = 0;
  while (tail < shorter - head && old.at(-1 - tail) === text.at(-1 - tail)) tail += 1;
  return { head, tail };
}

/** Parts that have come in the place of others. */
interface Change {
  readonly at: number;
  readonly old: readonly string[];
  readonly now: readonly string[];
  /** One part says other words, and still is a place: what stands beside it can be told from it. */
  readonly isKnown: boolean;
}

const changeOf = (at: number, old: readonly string[], now: readonly string[]): Change => ({
  at,
  old,
  now,
  isKnown: old.length === 1 && now.length === 1 && isReworded(old[0], now[0]),
});

/** Each part that was only reworded is a change of its own, and so are all where as many stand as before. */
const changesOf = (before: readonly string[], after: readonly string[]): readonly Change[] =>
  diffPatch(before, after).flatMap(
    ({ buffer1: { offset, chunk: old }, buffer2: { chunk: now } }) => {
      const isEach = old.length === now.length;
      const isOne = (i: number) =>
        old.length > 0 && now.length > 0 && (isEach || isReworded(old.at(i), now.at(i)));
      const above: Change[] = [];
      const below: Change[] = [];
      while (isOne(0)) {
        above.push(changeOf(offset + above.length, old.splice(0, 1), now.splice(0, 1)));
      }
      const at = offset + above.length;
      while (isOne(-1)) {
        below.unshift(changeOf(at + old.length - 1, old.splice(-1), now.splice(-1)));
      }
      return isEach ? above : [...above, changeOf(at, old, now), ...below];
    },
  );

/** Whether another change has done the same there, and perhaps gone on from it. */
const isPartOf = ({ at, old, now }: Change, other?: Change): boolean =>
  other?.at === at &&
  other.old.length === old.length &&
  (now.length > 0 || other.now.length === 0) &&
  now.every((part, i) => part === other.now[i]);

function joinParts(border: RegExp, before: string, ...both: readonly string[]): string | undefined {
  // The first paragraph is one like the others.
  const start = before.includes('\n\n') ? '\n\n' : '\n';
  const partsOf = (text: string) => (start + text).split(border);
  const parts = partsOf(before);
  const inOrder = both
    .flatMap((text, by) => changesOf(parts, partsOf(text)).map((change) => ({ ...change, by })))
    .sort((a, b) => a.at - b.at || a.old.length - b.old.length || a.now.length - b.now.length);
  const changes = inOrder
    // What both have done counts once.
    .filter((change, i) => !isPartOf(change, inOrder[i + 1]))
    .sort((a, b) => a.at - b.at || a.old.length - b.old.length || a.by - b.by);
  const isEven = ({ old, now }: Change) => old.length === now.length && old.join('').trim() !== '';
  const isInDoubt = changes.some((change, i) => {
    const last = changes[i - 1];
    if (!last) return false;
    const distance = change.at - last.at - last.old.length;
    const isKnown = last.isKnown || change.isKnown || (isEven(last) && isEven(change));
    // Where both go on at the end, the author's words stay where they are being written.
    const isBelow = last.at === parts.length && beginsParagraph(change.now[0] ?? '');
    return distance < 0 || (distance === 0 && !isKnown && !isBelow);
  });
  if (isInDoubt) return undefined;
  for (const { at, old, now } of changes.toReversed()) parts.splice(at, old.length, ...now);
  return parts.join('').slice(start.length);
}

/** What others have changed in a text, in as few words as tell it from what its author has written there. */
export function changedSentences(before: string, now: string) {
  const parts = before.split(SENTENCES);
  let [next, from] = [0, 0];
  return changesOf(parts, now.split(SENTENCES)).flatMap(({ at, old, now: chunk, isKnown }) => {
    from += parts.slice(next, at).join('').length;
    next = at;
    const [was, is] = [old.join(''), chunk.join('')];
    const to = from + was.length;
    if (!isKnown) {
      const { head } = changeBetween(edgeOf(was), edgeOf(is));
      return [
        { from: from + head, to, insert: '' },
        { from: to, to, insert: is.slice(head) },
      ];
    }
    const { head, tail } = changeBetween(was, is);
    // Words that have come into a sentence belong to it, as those do that were changed.
    const start = head + tail === was.length ? Math.max(0, head - 1) : head;
    return [{ from: from + start, to: to - tail, insert: is.slice(start, is.length - tail) }];
  });
}

/** Many write on in a sentence that was saved half written. What others have changed elsewhere stands beside that. */
function joinWords(before: string, own: string, others: string): string | undefined {
  const { head, tail } = changeBetween(before, own);
  const isWithin = /[^\r\n。！？]$/.test(before.slice(0, head));
  const changes = changedSentences(before, others);
  const isFree = changes.every(({ from, to }) => to < head || from > head);
  if (head + tail < before.length || !isWithin || !isFree) return undefined;
  const above = changes.filter(({ to }) => to < head);
  const place = above.reduce((at, { from, to, insert }) => at + insert.length - to + from, head);
  return others.slice(0, place) + own.slice(head, own.length - tail) + others.slice(place);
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

const endOf = (text: string): string => text.slice(text.trimEnd().length);

/** A text with what two have changed in it, if that leaves no doubt. */
export function joinTexts(before: string, own: string, others: string): string | undefined {
  if (others === before) return own;
  const texts = [before.trimEnd(), own.trimEnd(), others.trimEnd()] as const;
  const ways = [
    () => joinParts(PARAGRAPHS, ...texts),
    () => joinParts(SENTENCES, ...texts),
    () => joinWords(...texts),
  ];
  for (const join of ways) {
    const joined = join();
    if (joined === undefined || isMiscounted(joined, own, others)) continue;
    return joined + endOf(endOf(own) === endOf(before) ? others : own);
  }
  return undefined;
}

import { diffPatch } from 'node-diff3';
import { changeBetween } from './lineDiff';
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
 * Each sentence that was there is a place in the two others as well. It may say other words there or be gone, and something
 * may have come behind it. What only one has changed, the new text takes from that one. What has come needs a place beside
 * it that the other text still has. Where both have changed the same, or a place is missing, the two do not become one,
 * and the author is asked.
 */

/**
 * A break belongs to what follows it: breaks are everywhere, and nothing is found by them. The mark that ends a speech
 * belongs to the sentence before it. A straight one may begin a speech as well: nothing is divided there.
 */
const SENTENCES = /(?<![\r\n])(?=[\r\n])|(?<=[。！？][”’」』）】〉》]{0,9})(?![”’」』）】〉》"])/;

const beginsParagraph = (part: string): boolean => /^[\r\n]/.test(part);

/** What stands before the first word of a part. */
export const edgeOf = (part: string): string => /^[^\p{L}\p{N}\p{P}]*/u.exec(part)?.[0] ?? '';

/** Neighbouring characters, since Chinese leaves no spaces between words. */
const pairsIn = (text: string): ReadonlySet<string> =>
  new Set(Array.from(text.slice(1), (_, at) => text.slice(at, at + 2)));

/** Whether a part still says some of what it said. Two that have nothing to do with each other share hardly a tenth. */
export function isReworded(old = '', now = ''): boolean {
  const [before, after] = [pairsIn(old.trim()), pairsIn(now.trim())];
  const shared = [...before].filter((pair) => after.has(pair)).length;
  return shared > 0 && shared * 4 >= Math.min(before.size, after.size);
}

/** What has become of a sentence. */
interface Place {
  readonly was: string;
  /** Empty where it is gone. */
  readonly is: string;
  /** What has come behind it. */
  readonly added: string;
}

/** Whether both begin a paragraph, or neither does. */
const isAlike = (one = '', other = '') => beginsParagraph(one) === beginsParagraph(other);

/** An empty one stands before the first, for what comes above all else. */
const sentencesIn = (text: string): readonly string[] => ['', ...text.split(SENTENCES)];

/** Whether somebody has only written on in the middle of a sentence, or begun a paragraph there. */
function isDivided(was = '', is = ''): boolean {
  const { head, tail } = changeBetween(was, is);
  return head > edgeOf(was).length && tail > 0 && head + tail === was.length;
}

/** Follows each sentence of a text into another that was made of it. */
export function placesIn(before: string, text: string): readonly Place[] {
  const parts = sentencesIn(before);
  const are = [...parts];
  const added = parts.map(() => '');
  for (const { buffer1, buffer2 } of diffPatch(parts, sentencesIn(text))) {
    const { offset, chunk: old } = buffer1;
    const { chunk: now } = buffer2;
    if (old.length === 1 && now.length > 1 && isDivided(old[0], now.join(''))) {
      are[offset] = now.join('');
      continue;
    }
    const { head, tail } = changeBetween(old, now, isReworded);
    const [were, come] = [old.slice(head, old.length - tail), now.slice(head, now.length - tail)];
    // A passage that was written anew still is a place, unless nothing else has stayed.
    const isPassage = old.length < parts.length - 1;
    const stay = head + (isPassage ? changeBetween(were, come, isAlike).head : 0);
    const gone = old.slice(stay, old.length - tail).map(() => '');
    const still = [...now.slice(0, stay), ...gone, ...now.slice(now.length - tail)];
    for (const [i, is] of still.entries()) are[offset + i] = is;
    added[offset + old.length - tail - 1] = now.slice(stay, now.length - tail).join('');
  }
  return parts.map((was, i) => ({ was, is: are[i] ?? '', added: added[i] ?? '' }));
}

/** A sentence of which each of two has changed other words; none where much of it is new. */
function joinWords(was: string, own: string, others: string): string | undefined {
  const [mine = [], theirs = []] = [own, others].map((text) =>
    diffPatch([...was], [...text]).map(({ buffer1: { offset, length }, buffer2 }) => ({
      offset,
      length,
      insert: buffer2.chunk.join(''),
    })),
  );
  const isMuch = (changes: typeof mine) =>
    changes.reduce((sum, { length }) => sum + length, 0) * 2 > was.length;
  const isApart = mine.every(({ offset, length }) =>
    theirs.every((other) => offset + length < other.offset || other.offset + other.length < offset),
  );
  if (isMuch(mine) || isMuch(theirs) || !isApart) return undefined;
  const letters = [...was];
  for (const { offset, length, insert } of [...mine, ...theirs].sort(
    (a, b) => b.offset - a.offset,
  )) {
    letters.splice(offset, length, insert);
  }
  return letters.join('');
}

/** What two have made of one sentence. */
function joinSentence(was: string, own: string, others: string): string | undefined {
  const isAsWas = (text: string) =>
    text.trim() === was.trim() && beginsParagraph(text) === beginsParagraph(was);
  if (others === was) return own;
  // Blank lines above it count only where nobody has changed its words.
  if (isAsWas(own)) return others;
  if (own === others) return own;
  const wordsOf = (text: string) => text.slice(edgeOf(text).length);
  // Where its words are gone, no blank line is left of it.
  if (!wordsOf(own) && !wordsOf(others)) return '';
  const begin = (text: string, words: string) => words && edgeOf(text) + words;
  // Who begins or ends a paragraph there leaves its words to the other.
  if (wordsOf(own) === wordsOf(was)) return begin(own, wordsOf(others));
  if (wordsOf(others) === wordsOf(was)) return begin(others, wordsOf(own));
  // Many write on in a sentence that was saved half written.
  const { head, tail } = changeBetween(was, own);
  const change = changeBetween(was, others);
  const isBeside = change.head > head || change.tail > tail;
  if (head + tail < was.length || !isBeside) return joinWords(was, own, others);
  const place = change.head > head ? head : others.length - tail;
  return others.slice(0, place) + own.slice(head, own.length - tail) + others.slice(place);
}

/** What two have added behind one sentence. Where others have given it in several, as a passage, its author's come last. */
function joinAdded(own: string, others: string, isPassage: boolean): string | undefined {
  // Others may have read half of a sentence that its author has finished since.
  if (own.startsWith(others)) return own;
  if (own === '') return others;
  // What goes on in a paragraph comes before the next. Else the author's words stay where they are being written.
  const isBelow = beginsParagraph(own) && !beginsParagraph(others);
  const isBehind = isPassage && !beginsParagraph(others);
  const [first, next] = isBelow || isBehind ? [others, own] : [own, others];
  // Where both hold the same sentence, one has gone on from the other's.
  const hasShared = own
    .split(SENTENCES)
    .some((part) => part.trim() && others.includes(part.trim()));
  return hasShared && !isBehind && !beginsParagraph(next) ? undefined : first + next;
}

/** Whether the other text has a place for what has come. */
function isPlaced(added: string, other: readonly Place[], at: number): boolean {
  if (added === '' || other[at]?.is) return true;
  // What goes on in a paragraph stays in it, though others have given it fewer sentences.
  const begin = other.findLastIndex(({ was }, index) => index <= at && beginsParagraph(was));
  const isInside = !beginsParagraph(added) && begin < at;
  if (isInside && other.slice(begin, at).some(({ is }) => is)) return true;
  // A paragraph finds it also above what is below. At the end there is one, unless nothing else has stayed.
  const isBeside = other[at + 1]?.is ?? other.some(({ is }) => is);
  return beginsParagraph(added) && Boolean(isBeside);
}

function joinPlaces(own: readonly Place[], others: readonly Place[]): string | undefined {
  let joined = '';
  for (const [i, { was, is, added }] of own.entries()) {
    const other = others[i];
    if (!other) return undefined;
    // Where both have done the same, its author may have gone on from it.
    const isShared = is === other.is && added.startsWith(other.added);
    const hasPlace = isPlaced(added, others, i) && isPlaced(other.added, own, i);
    if (!isShared && !hasPlace) return undefined;
    const sentence = joinSentence(was, is, other.is);
    const isPassage = is === was && other.is !== was && other.is !== '';
    const more = joinAdded(added, other.added, isPassage);
    if (sentence === undefined || more === undefined) return undefined;
    joined += sentence + more;
  }
  return joined;
}

/** How often each sentence stands in a text. */
function countSentences(text: string): ReadonlyMap<string, number> {
  const counts = new Map<string, number>();
  for (const sentence of text.split(SENTENCES).map((part) => part.trim())) {
    if (sentence) counts.set(sentence, (counts.get(sentence) ?? 0) + 1);
  }
  return counts;
}

const NEAR = 4;

/** Whether a sentence comes again soon after it. */
function isRepeated(text: string, sentence: string): boolean {
  const sentences = text.split(SENTENCES).map((part) => part.trim());
  return sentences.some(
    (one, at) => one === sentence && sentences.slice(at + 1, at + NEAR).includes(sentence),
  );
}

/** Whether a sentence that both have moved, deleted or added stands there twice, or nowhere. */
function isMiscounted(joined: string, before: string, ...both: readonly string[]): boolean {
  const [now, old, ...theirs] = [joined, before, ...both].map(countSentences);
  // A short one that was there already may come again anywhere.
  const sentences = [...new Set(theirs.flatMap((counts) => [...counts.keys()]))].filter(
    (sentence) => sentence.length >= TELLING_LENGTH || !old?.has(sentence),
  );
  const countsOf = (sentence: string) => theirs.map((counts) => counts.get(sentence) ?? 0);
  const countOf = (sentence: string) => now?.get(sentence) ?? 0;
  const twice = sentences.filter((one) => countOf(one) > Math.max(...countsOf(one)));
  // Both may have written the same short one, such as a nod: not several, nor so close together.
  const isSame = (one: string) => one.length >= TELLING_LENGTH || isRepeated(joined, one);
  return (
    twice.length > 1 ||
    twice.some(isSame) ||
    sentences.some((one) => countOf(one) < Math.min(...countsOf(one)))
  );
}

/** A text with what two have added to it alike: to them, it stood there as well. */
function withShared(before: string, own: string, others: string): string {
  const [old, theirs] = [before, others].map((text) => new Set(sentencesIn(text)));
  const isShared = (sentence: string) => theirs?.has(sentence) && !old?.has(sentence);
  return placesIn(before, own)
    .map(({ was, added }) => was + (sentencesIn(added).slice(1).every(isShared) ? added : ''))
    .join('');
}

const endOf = (text: string): string => text.slice(text.trimEnd().length);

const BREAK = /\r?\n/g;

/** How a text breaks its lines, if it does so in one way. */
function breakOf(text: string): string | undefined {
  const [one, another] = new Set(text.match(BREAK));
  return another ? undefined : one;
}

/** Follows the sentences of a text into others that were made of it. Their first paragraph is one like the others. */
function placesFrom(before: string) {
  const start = before.includes('\n\n') ? '\n\n' : '\n';
  return {
    start,
    placesOf: (text: string) => placesIn(start + before.trimEnd(), start + text.trimEnd()),
  };
}

/** A text and what one has made of it, both with the other's words in what that one has moved; none where nothing is. */
function withMoved(before: string, mover: string, other: string) {
  const { start, placesOf } = placesFrom(before);
  const theirs = placesOf(other);
  let moved = mover;
  const was = placesOf(mover).map((place, at) => {
    const now = theirs[at]?.is ?? '';
    const [old, words] = [place.was.trim(), now.trim()];
    const isMoved = place.is === '' && old.length >= TELLING_LENGTH && mover.includes(old);
    if (!isMoved || !words || words === old) return place.was;
    moved = moved.replace(old, () => words);
    return now;
  });
  return moved === mover ? undefined : { before: was.join('').slice(start.length), moved };
}

/** A text with what two have changed in it, if that leaves no doubt. */
export function joinTexts(before: string, own: string, others: string): string | undefined {
  const joined = join(before, own, others);
  if (joined !== undefined) return joined;
  // One may have moved a paragraph that the other has changed.
  const mine = withMoved(before, own, others);
  if (mine) return join(mine.before, mine.moved, others);
  const theirs = withMoved(before, others, own);
  return theirs && join(theirs.before, own, theirs.moved);
}

function join(before: string, own: string, others: string): string | undefined {
  if (others === before || others === own) return own;
  // Whoever breaks all lines in another way has changed none of them.
  const lineBreak = breakOf(others);
  const broken = (text: string) => (lineBreak ? text.replace(BREAK, lineBreak) : text);
  const is = broken(own);
  const was = withShared(broken(before), is, others);
  const { start, placesOf } = placesFrom(was);
  const theirs = placesOf(others);
  // Another chapter may have come there. Its title has the same number.
  const [, , ...body] = theirs;
  if (body.length > 0 && !body.some((place) => place.is)) return undefined;
  const joined = joinPlaces(placesOf(is), theirs);
  if (!joined?.startsWith(start) || isMiscounted(joined, was, is, others)) return undefined;
  return joined.slice(start.length) + endOf(endOf(is) === endOf(was) ? others : is);
}

/**
 * The same where others have divided the text: each part takes what has its place there. None where something has a place
 * in no part.
 */
export function joinParts(
  before: string,
  own: string,
  parts: readonly string[],
): readonly string[] | undefined {
  const { start, placesOf } = placesFrom(before);
  const theirs = parts.map(placesOf);
  const mine = placesOf(own).map((place, at) => {
    const { was, is, added } = place;
    const isBeside = (part: readonly Place[]) =>
      part[at]?.is || (is === was && beginsParagraph(added) && part[at + 1]?.is);
    const isPossible = (part: readonly Place[]) => is === was && isPlaced(added, part, at);
    const beside = theirs.findIndex(isBeside);
    // What both have taken out is gone.
    const isAsWas = added === '' && (is === was || is === '');
    return { ...place, part: beside < 0 ? theirs.findLastIndex(isPossible) : beside, isAsWas };
  });
  if (mine.some(({ part, isAsWas }) => part < 0 && !isAsWas)) return undefined;
  const joined = parts.map((text, index) => {
    const changed = mine.map(({ was, is, added, part }) => (part === index ? is + added : was));
    return joinTexts(before.trimEnd(), changed.join('').slice(start.length), text);
  });
  return joined.every((text) => text !== undefined) ? joined : undefined;
}

/** Whether a text has only got back what stood in an older one: an agent had left it out, say. */
export const hasOnlyGotBack = (older = '', text = '', now = ''): boolean =>
  ![older, text, now].includes('') &&
  now !== older &&
  now !== text &&
  joinTexts(text, now, older) === older;

import { edgeOf, isReworded, placesIn } from './joinTexts';
import { changeBetween } from './lineDiff';

/** What others have changed in a text, in as few words as tell it from what its author has written there. */
export function changedSentences(before: string, now: string) {
  let to = 0;
  const changes = placesIn(before, now).flatMap(({ was, is, added }) => {
    const from = to;
    to += was.length;
    if (is === was) return [{ from: to, to, insert: added }];
    if (!isReworded(was, is)) {
      const { head } = changeBetween(edgeOf(was), edgeOf(is + added));
      return [
        { from: from + head, to, insert: '' },
        { from: to, to, insert: (is + added).slice(head) },
      ];
    }
    const { head, tail } = changeBetween(was, is);
    // Words that have come into a sentence belong to it, as those do that were changed.
    const start = head + tail === was.length ? Math.max(0, head - 1) : head;
    return [
      { from: from + start, to: to - tail, insert: is.slice(start, is.length - tail) },
      { from: to, to, insert: added },
    ];
  });
  return changes.filter(({ from, to, insert }) => from < to || insert !== '');
}

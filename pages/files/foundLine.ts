import type { ProjectSearchHit } from '../../shared/records/file';
import { editableText } from './editor/sourceForm';
import { occurrences } from './selection/selectedLines';
import { measureTextareaCaret } from './selection/textareaCaret';

/** A line that a search has found, in the text that the author now opens for it. */
export interface FoundLine extends Pick<ProjectSearchHit, 'path' | 'line'> {
  readonly words: string;
  readonly source: string;
}

/** Where the words stand in the source: on their line, or near it where the text has changed since. */
export function placeInSource({ line, words, source }: Omit<FoundLine, 'path'>): number {
  const text = source.toLowerCase();
  const wanted = words.toLowerCase();
  const start = source.split('\n', line - 1).join('\n').length;
  const next = text.indexOf(wanted, start);
  return next >= 0 ? next : text.lastIndexOf(wanted);
}

/** So many signs on both sides tell an occurrence from others. */
const AROUND = 60;

const lettersOf = (text: string): string[] => text.match(/[\p{L}\p{N}]/gu) ?? [];

function countSame(some: readonly string[], others: readonly string[]): number {
  const end = some.findIndex((letter, index) => letter !== others[index]);
  return end < 0 ? some.length : end;
}

/**
 * Where the page shows what stands at a place of its source. Marks, links and notes may be missing on
 * it, and titles be there twice: the occurrence is meant that stands among the same letters.
 */
export function placeOnPage(
  source: string,
  place: number,
  words: string,
  page: string,
): number | undefined {
  const sides = (text: string, at: number) => ({
    before: lettersOf(text.slice(Math.max(0, at - AROUND), at)).reverse(),
    after: lettersOf(text.slice(at + words.length, at + words.length + AROUND)),
  });
  const wanted = sides(source, place);
  const expected = (place / source.length) * page.length;
  const candidates = occurrences(page.toLowerCase(), words.toLowerCase()).map((at) => {
    const { before, after } = sides(page, at);
    const likeness = countSame(wanted.before, before) + countSame(wanted.after, after);
    return { at, likeness, distance: Math.abs(at - expected) };
  });
  const [best] = candidates.sort((a, b) => b.likeness - a.likeness || a.distance - b.distance);
  return best?.at;
}

function rangeOf(page: HTMLElement, start: number, length: number): Range {
  const range = document.createRange();
  const texts = document.createTreeWalker(page, NodeFilter.SHOW_TEXT);
  let passed = 0;
  for (let node = texts.nextNode(); node; node = texts.nextNode()) {
    const end = passed + (node.nodeValue?.length ?? 0);
    if (start >= passed && start < end) range.setStart(node, start - passed);
    if (start + length <= end) {
      range.setEnd(node, start + length - passed);
      break;
    }
    passed = end;
  }
  return range;
}

/** As the style sheet of the document names it. */
const HIGHLIGHT = 'found-words';

export const unmarkFound = (): unknown => CSS.highlights.delete(HIGHLIGHT);

/** Brings the line into the middle of the view. Answers whether the page shows it by now. */
export function showFound(scroller: HTMLElement, found: FoundLine): boolean {
  const source = editableText(found.source);
  const place = placeInSource({ ...found, source });
  // The words are gone since the search: the reader stays where the document has opened.
  if (place < 0) return true;
  const middle = scroller.clientHeight / 2;
  if (scroller instanceof HTMLTextAreaElement) {
    scroller.scrollTop += measureTextareaCaret(scroller, place, scroller).top - middle;
    return true;
  }
  const { words } = found;
  const at = placeOnPage(source, place, words, scroller.textContent ?? '');
  if (at === undefined) {
    scroller.scrollTop = (place / source.length) * scroller.scrollHeight - middle;
    return false;
  }
  const range = rangeOf(scroller, at, words.length);
  CSS.highlights.set(HIGHLIGHT, new Highlight(range));
  const { top } = range.getBoundingClientRect();
  scroller.scrollTop += top - scroller.getBoundingClientRect().top - middle;
  return true;
}

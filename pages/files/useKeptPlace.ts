import { type RefObject, useEffect, useRef } from 'react';
import { readJsonEntry, writeEntry } from '../stores/pageStorage';
import { type FoundLine, showFound, unmarkFound } from './foundLine';
import type { ViewMode } from './viewMode';

const SETTLING_MS = 1500;
/** A line in the middle of a whole book is there only when all of it is. */
const GROWING_MS = 10_000;

const scrollerIn = (viewer: HTMLElement) =>
  viewer.querySelector<HTMLElement>('.file-scroll, textarea');

const roomOf = (scroller: HTMLElement) => scroller.scrollHeight - scroller.clientHeight;

/** What is read or written on in the middle of the view. */
interface Passage {
  readonly index: number;
  /** How it begins. */
  readonly text: string;
  /** How much of it stands above the middle, as a share of its height. */
  readonly above: number;
}

interface Place {
  /** How far down it was, as a share of its height. */
  readonly share: number;
  /** A page has one, and the plain text has none. */
  readonly passage?: Passage;
}

/** Each document is found again where it was last looked at, also by who comes back in the next break. */
const keyOf = (document: string) => `quenda.documentPlace:${document}`;

/** What stands below the title. The page that is read has a long text in several sections. */
const PARAGRAPHS =
  '.prose > section > *, .ProseMirror > :not(h1:first-of-type, [data-type="frontmatter"])';

/** The page that is written on may have this many empty paragraphs more, which are typed scene gaps. */
const NEAR = 100;

function middleOf(scroller: HTMLElement): number {
  const { top, height } = scroller.getBoundingClientRect();
  return top + height / 2;
}

function passageIn(scroller: HTMLElement): Passage | undefined {
  const paragraphs = scroller.querySelectorAll(PARAGRAPHS);
  const middle = middleOf(scroller);
  let [index, end] = [0, paragraphs.length - 1];
  while (index < end) {
    const half = (index + end) >> 1;
    if ((paragraphs[half]?.getBoundingClientRect().bottom ?? 0) < middle) index = half + 1;
    else end = half;
  }
  const paragraph = paragraphs[index];
  if (!paragraph) return undefined;
  const { top, height } = paragraph.getBoundingClientRect();
  const above = (middle - top) / Math.max(1, height);
  return { index, text: paragraph.textContent.slice(0, 50), above };
}

function findPassage(scroller: HTMLElement, { index, text }: Passage): Element | undefined {
  const paragraphs = scroller.querySelectorAll(PARAGRAPHS);
  for (let away = 0; away < NEAR; away += 1) {
    const near = [paragraphs[index - away], paragraphs[index + away]];
    const same = near.find((paragraph) => paragraph?.textContent.startsWith(text));
    if (same) return same;
  }
  return paragraphs[index];
}

const placeIn = (scroller: HTMLElement): Place => ({
  share: scroller.scrollTop / Math.max(1, roomOf(scroller)),
  passage: passageIn(scroller),
});

/** A page breaks its lines anew where it gets another width, as when the tree goes. */
function scrollTo(scroller: HTMLElement, { share, passage }: Place): void {
  const box = passage && findPassage(scroller, passage)?.getBoundingClientRect();
  if (box) scroller.scrollTop += box.top + passage.above * box.height - middleOf(scroller);
  else scroller.scrollTop = share * roomOf(scroller);
}

/**
 * Whoever turns from reading a page to writing on it, or comes back to it, finds the same passage; who
 * comes from a search, the line that was found.
 */
export function useKeptPlace(
  viewer: RefObject<HTMLElement | null>,
  document: string,
  mode: ViewMode,
  found?: FoundLine,
): void {
  const shown = useRef(document);
  const lastFound = useRef(found);

  useEffect(() => {
    const element = viewer.current;
    const note = ({ target }: Event) => {
      if (!element || target !== scrollerIn(element) || !(target instanceof HTMLElement)) return;
      writeEntry(keyOf(shown.current), JSON.stringify(placeIn(target)));
    };
    // A document takes the room of the tree a moment after the press that hid it.
    let before: Place = { share: 0 };
    const keep = ({ type, target, propertyName }: TransitionEvent) => {
      if (!(target instanceof Element && propertyName.startsWith('margin'))) return;
      const scroller = target.matches('.prose') && target.closest<HTMLElement>('.file-scroll');
      if (scroller && type === 'transitionrun') before = placeIn(scroller);
      else if (scroller && before.share > 0) scrollTo(scroller, before);
    };
    element?.addEventListener('scrollend', note, { capture: true, passive: true });
    element?.addEventListener('transitionrun', keep);
    element?.addEventListener('transitionend', keep);
    return () => {
      element?.removeEventListener('scrollend', note, { capture: true });
      element?.removeEventListener('transitionrun', keep);
      element?.removeEventListener('transitionend', keep);
    };
  }, [viewer]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each mode is another page to scroll.
  useEffect(() => {
    const element = viewer.current;
    shown.current = document;
    const place = (readJsonEntry(keyOf(document)) ?? { share: 0 }) as Place;
    const line = found === lastFound.current ? undefined : found;
    lastFound.current = found;
    if (!element || !(line || place.share > 0)) return;
    // The page may still be growing, until the author takes over.
    let end = performance.now() + (line ? GROWING_MS : SETTLING_MS);
    let room = 0;
    let isShown = !line;
    const show = (scroller: HTMLElement) => {
      room = roomOf(scroller);
      if (!line) scrollTo(scroller, place);
      else if (showFound(scroller, line)) {
        isShown = true;
        end = performance.now() + SETTLING_MS;
      }
    };
    let frame = requestAnimationFrame(function settle() {
      const scroller = scrollerIn(element);
      // What fits into the view grows without getting higher.
      const isNew = scroller && (roomOf(scroller) !== room || (room === 0 && !isShown));
      if (isNew) show(scroller);
      if (performance.now() < end) frame = requestAnimationFrame(settle);
    });
    const stop = () => cancelAnimationFrame(frame);
    const takeovers = ['wheel', 'pointerdown', 'keydown'] as const;
    for (const event of takeovers) element.addEventListener(event, stop, { passive: true });
    // Words that are written, or looked for next, are not those that were found.
    element.addEventListener('input', unmarkFound);
    return () => {
      stop();
      unmarkFound();
      element.removeEventListener('input', unmarkFound);
      for (const event of takeovers) element.removeEventListener(event, stop);
    };
  }, [viewer, document, mode, found]);
}

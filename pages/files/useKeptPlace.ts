import { type RefObject, useEffect, useRef } from 'react';
import { type FoundLine, showFound, unmarkFound } from './foundLine';
import type { ViewMode } from './viewMode';

const SETTLING_MS = 1500;
/** A line in the middle of a whole book is there only when all of it is. */
const GROWING_MS = 10_000;

const scrollerIn = (viewer: HTMLElement) =>
  viewer.querySelector<HTMLElement>('.file-scroll, textarea');

const roomOf = (scroller: HTMLElement) => scroller.scrollHeight - scroller.clientHeight;

/** How far down each document was when it was last looked at, as a share of its height. */
const places = new Map<string, number>();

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
      places.set(shown.current, target.scrollTop / Math.max(1, roomOf(target)));
    };
    element?.addEventListener('scroll', note, { capture: true, passive: true });
    return () => element?.removeEventListener('scroll', note, { capture: true });
  }, [viewer]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each mode is another page to scroll.
  useEffect(() => {
    const element = viewer.current;
    shown.current = document;
    const share = places.get(document) ?? 0;
    const line = found === lastFound.current ? undefined : found;
    lastFound.current = found;
    if (!element || !(line || share > 0)) return;
    // The page may still be growing, until the author takes over.
    let end = performance.now() + (line ? GROWING_MS : SETTLING_MS);
    let room = 0;
    let isShown = !line;
    const show = (scroller: HTMLElement) => {
      room = roomOf(scroller);
      if (!line) scroller.scrollTop = share * room;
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

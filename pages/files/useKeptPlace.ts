import { type RefObject, useEffect, useRef } from 'react';
import type { ViewMode } from './viewMode';

const SETTLING_MS = 1500;

const scrollerIn = (viewer: HTMLElement) =>
  viewer.querySelector<HTMLElement>('.file-scroll, textarea');

const roomOf = (scroller: HTMLElement) => scroller.scrollHeight - scroller.clientHeight;

/** How far down each document was when it was last looked at, as a share of its height. */
const places = new Map<string, number>();

/** Whoever turns from reading a page to writing on it, or comes back to it, finds the same passage. */
export function useKeptPlace(
  viewer: RefObject<HTMLElement | null>,
  document: string,
  mode: ViewMode,
): void {
  const shown = useRef(document);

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
    if (!element || share === 0) return;
    // The page may still be growing, until the author takes over.
    const end = performance.now() + SETTLING_MS;
    let room = 0;
    let frame = requestAnimationFrame(function settle() {
      const scroller = scrollerIn(element);
      if (scroller && roomOf(scroller) !== room) {
        room = roomOf(scroller);
        scroller.scrollTop = share * room;
      }
      if (performance.now() < end) frame = requestAnimationFrame(settle);
    });
    const stop = () => cancelAnimationFrame(frame);
    const takeovers = ['wheel', 'pointerdown', 'keydown'] as const;
    for (const event of takeovers) element.addEventListener(event, stop, { passive: true });
    return () => {
      stop();
      for (const event of takeovers) element.removeEventListener(event, stop);
    };
  }, [viewer, document, mode]);
}

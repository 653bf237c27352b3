import { type RefObject, useEffect, useRef } from 'react';
import { type FoundLine, showFound, unmarkFound } from './foundLine';
import type { ViewMode } from './viewMode';

const SETTLING_MS = 1500;
/** A line in the middle of a whole book is there only when all of it is. */
const GROWING_MS = 10_000;

const scrollerIn = (viewer: HTMLElement) =>
  viewer.querySelector<HTMLElement>('.file-scroll, textarea');

const roomOf = (scroller: HTMLElement) => scroller.scrollHeight - scroller.clientHeight;

interface Place {
  readonly mode: ViewMode;
  /** How far down it was, as a share of its height. */
  readonly share: number;
  /** How far below the upper edge of the view the text began. */
  readonly textTop?: number;
}

/** Where each document was when it was last looked at. */
const places = new Map<string, Place>();

/** What stands below the title. Only the page that is read has figures of the document above that. */
const TEXT_START =
  '.prose > section > *, .ProseMirror > :not(h1:first-of-type, [data-type="frontmatter"])';

function textTopIn(scroller: HTMLElement): number | undefined {
  const start = scroller.querySelector(TEXT_START);
  return start
    ? start.getBoundingClientRect().top - scroller.getBoundingClientRect().top
    : undefined;
}

/** A page has the same lines whether it is read or written on; the plain text has others. */
function scrollTo(scroller: HTMLElement, { share, textTop, mode }: Place, shown: ViewMode): void {
  const now = mode === shown ? undefined : textTopIn(scroller);
  if (now === undefined || textTop === undefined) scroller.scrollTop = share * roomOf(scroller);
  else scroller.scrollTop += now - textTop;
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
  const shown = useRef({ document, mode });
  const lastFound = useRef(found);

  useEffect(() => {
    const element = viewer.current;
    const note = ({ target }: Event) => {
      if (!element || target !== scrollerIn(element) || !(target instanceof HTMLElement)) return;
      const { document: path, mode: view } = shown.current;
      const share = target.scrollTop / Math.max(1, roomOf(target));
      places.set(path, { mode: view, share, textTop: textTopIn(target) });
    };
    element?.addEventListener('scroll', note, { capture: true, passive: true });
    return () => element?.removeEventListener('scroll', note, { capture: true });
  }, [viewer]);

  useEffect(() => {
    const element = viewer.current;
    shown.current = { document, mode };
    const place = places.get(document) ?? { mode, share: 0 };
    const line = found === lastFound.current ? undefined : found;
    lastFound.current = found;
    if (!element || !(line || place.share > 0)) return;
    // The page may still be growing, until the author takes over.
    let end = performance.now() + (line ? GROWING_MS : SETTLING_MS);
    let room = 0;
    let isShown = !line;
    const show = (scroller: HTMLElement) => {
      room = roomOf(scroller);
      if (!line) scrollTo(scroller, place, mode);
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

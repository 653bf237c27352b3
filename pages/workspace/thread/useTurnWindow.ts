import { type RefObject, useCallback, useEffect, useRef, useState } from 'react';

/** As many turns as fill a screen, even when they are short. */
const FIRST_TURNS = 6;
/** So few that the page never stops for them. */
const TURNS_PER_SLICE = 2;
/** How many screens are drawn ahead of the author, above and below. */
const SCREENS_AHEAD = 3;

/** The turns from `from` up to, but without, `to`. */
interface TurnWindow {
  readonly from: number;
  readonly to: number;
}

const END = Number.POSITIVE_INFINITY;

function windowAt(count: number, place = count): TurnWindow {
  const last = Math.max(0, count - FIRST_TURNS);
  const from = Math.min(last, Math.floor(place));
  return { from, to: from === last ? END : from + FIRST_TURNS };
}

function widen({ from, to }: TurnWindow, count: number, element: HTMLElement): TurnWindow {
  const { scrollTop, scrollHeight, clientHeight } = element;
  const ahead = SCREENS_AHEAD * clientHeight;
  if (to < count && scrollHeight - scrollTop - clientHeight < ahead) {
    return { from, to: to + TURNS_PER_SLICE };
  }
  if (from === 0 || scrollTop >= ahead) return { from, to };
  // At its very top a view is not held in place when something is put above it.
  if (scrollTop === 0) element.scrollTop = 1;
  return { from: Math.max(0, from - TURNS_PER_SLICE), to };
}

/**
 * Which turns are drawn. A conversation begins with the screen at which it was left, mostly its last
 * one; what lies around it follows as the author comes near, while nothing else waits for the page.
 */
export function useTurnWindow(
  count: number,
  savedPlace: number | undefined,
  element: RefObject<HTMLElement | null>,
) {
  const [state, setState] = useState({ count, ...windowAt(count, savedPlace) });
  const waiting = useRef(0);
  let shown = state;
  if (state.count !== count) {
    // The messages of a thread arrive after it has been drawn empty; later ones are new, and last.
    const isEndDrawn = state.count > 0 && state.to >= state.count;
    const next = isEndDrawn
      ? { from: state.from, to: END }
      : windowAt(count, state.count === 0 ? savedPlace : undefined);
    shown = { ...next, count };
    setState(shown);
  }

  /** Draws a little more where the author comes near to what is not drawn yet. */
  const fill = useCallback(() => {
    if (waiting.current) return;
    const draw = () => {
      waiting.current = 0;
      const thread = element.current;
      if (!thread) return;
      setState((current) => {
        const { from, to } = widen(current, current.count, thread);
        return from === current.from && to === current.to ? current : { ...current, from, to };
      });
    };
    waiting.current = requestIdleCallback(draw, { timeout: 100 });
  }, [element]);

  // biome-ignore lint/correctness/useExhaustiveDependencies: every slice asks for the next one.
  useEffect(fill, [fill, shown.from, shown.to, shown.count]);
  useEffect(
    () => () => {
      cancelIdleCallback(waiting.current);
      waiting.current = 0;
    },
    [],
  );

  return {
    from: shown.from,
    to: shown.to,
    fill,
    /** Draws the place of this turn at once. */
    reveal: (index: number) =>
      setState((current) =>
        index >= current.from && index < current.to
          ? current
          : { ...current, ...windowAt(current.count, index) },
      ),
  };
}

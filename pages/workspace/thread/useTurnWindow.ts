import { type RefObject, useEffect, useState } from 'react';

/** As many turns as fill a screen, even when they are short. */
const FIRST_TURNS = 6;
/** So few that the page never stops for them. */
const TURNS_PER_SLICE = 2;

/** The turns from `from` up to, but without, `to`. */
interface TurnWindow {
  readonly from: number;
  readonly to: number;
}

const END = Number.POSITIVE_INFINITY;

function firstWindow(count: number, savedPlace: number | undefined): TurnWindow {
  const last = Math.max(0, count - FIRST_TURNS);
  const from = savedPlace === undefined ? last : Math.min(last, Math.floor(savedPlace));
  return { from, to: from === last ? END : from + FIRST_TURNS };
}

/** What comes next: the way down to the end, then the way up to the beginning. */
function widen({ from, to }: TurnWindow, count: number): TurnWindow {
  if (to < count) return { from, to: to + TURNS_PER_SLICE };
  return { from: Math.max(0, from - TURNS_PER_SLICE), to: END };
}

/**
 * Which turns are drawn. A long conversation begins with the screen at which it was left, mostly its
 * last one; the rest follows in small slices, while nothing else waits for the page.
 */
export function useTurnWindow(
  count: number,
  savedPlace: number | undefined,
  element: RefObject<HTMLElement | null>,
) {
  const [state, setState] = useState({ count, ...firstWindow(count, savedPlace) });
  let shown = state;
  if (state.count !== count) {
    // The messages of a thread arrive after it has been drawn empty; later ones are new, and last.
    const next = state.count === 0 ? firstWindow(count, savedPlace) : { ...state, to: END };
    shown = { ...next, count };
    setState(shown);
  }

  useEffect(() => {
    if (shown.from === 0 && shown.to >= count) return;
    const handle = requestIdleCallback(
      () => {
        // At its very top a view is not held in place when something is put above it.
        if (element.current?.scrollTop === 0) element.current.scrollTop = 1;
        setState((current) => ({ ...current, ...widen(current, count) }));
      },
      { timeout: 200 },
    );
    return () => cancelIdleCallback(handle);
  }, [shown, count, element]);

  return {
    from: shown.from,
    to: shown.to,
    /** Draws the way to this turn at once. */
    reveal: (index: number) =>
      setState((current) => ({
        ...current,
        from: Math.min(current.from, index),
        to: Math.max(current.to, index + FIRST_TURNS),
      })),
  };
}

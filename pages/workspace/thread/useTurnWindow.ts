import { type RefObject, useCallback, useEffect, useRef, useState } from 'react';

/** As many turns as fill a screen, even when they are short. */
const FIRST_TURNS = 4;
/** Most conversations are drawn whole; of a longer one only this much, so that it scrolls lightly. */
const MOST_TURNS = 60;
/** So many screens from what is not drawn, the author is coming near to it. */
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

/**
 * Where the window begins once a long sitting has put turn behind turn at its end: those above go as
 * soon as they lie far from the author.
 */
function beginningBehind({ from, to }: TurnWindow, count: number, thread: HTMLElement): number {
  const first = count - MOST_TURNS;
  const turn = to < count || first <= from ? null : thread.querySelector(`[data-turn="${first}"]`);
  if (!turn) return from;
  const way = thread.getBoundingClientRect().top - turn.getBoundingClientRect().top;
  return way < SCREENS_AHEAD * thread.clientHeight ? from : first;
}

/** One turn more, where the author needs it first; what lies far behind the author may go. */
function widen(window: TurnWindow, count: number, element: HTMLElement): TurnWindow {
  const { from, to } = window;
  const { scrollTop, scrollHeight, clientHeight } = element;
  const near = SCREENS_AHEAD * clientHeight;
  const isNearTop = scrollTop < near;
  const isNearBottom = scrollHeight - scrollTop - clientHeight < near;
  const down = () => {
    const end = to + 1;
    return { from: isNearTop ? from : Math.max(from, end - MOST_TURNS), to: end };
  };
  const up = () => {
    // At its very top a view is not held in place when something is put above it.
    if (scrollTop === 0) element.scrollTop = 1;
    const start = Math.max(0, from - 1);
    return { from: start, to: isNearBottom ? to : Math.min(to, start + MOST_TURNS) };
  };
  const beginning = beginningBehind(window, count, element);
  if (beginning > from) return { from: beginning, to };
  if (to < count && isNearBottom) return down();
  if (from > 0 && isNearTop) return up();
  if (Math.min(to, count) - from >= MOST_TURNS) return window;
  if (to < count) return down();
  return from > 0 ? up() : window;
}

/**
 * Which turns are drawn. A conversation begins with the screen at which it was left, mostly its last
 * one; the rest follows turn by turn, while nothing else waits for the page.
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

  /** Draws the next turn, if one is wanted. */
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

  /** Draws the place of this turn at once. */
  const reveal = useCallback(
    (index: number) =>
      setState((current) =>
        index >= current.from && index < current.to
          ? current
          : { ...current, ...windowAt(current.count, index) },
      ),
    [],
  );

  // biome-ignore lint/correctness/useExhaustiveDependencies: every turn asks for the next one.
  useEffect(fill, [fill, shown.from, shown.to, shown.count]);
  useEffect(
    () => () => {
      cancelIdleCallback(waiting.current);
      waiting.current = 0;
    },
    [],
  );

  return { from: shown.from, to: shown.to, fill, reveal };
}

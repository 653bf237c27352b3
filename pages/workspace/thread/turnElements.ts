/** The turns as they are drawn. Each says its number, from which a place in the thread is told. */
const turnsIn = (thread: HTMLElement) =>
  thread.getElementsByClassName('turn') as HTMLCollectionOf<HTMLElement>;

const numberOf = (turn: HTMLElement) => Number(turn.dataset.turn);

/** The first turn that ends below this line of the window. */
export function firstTurnBelow(
  thread: HTMLElement,
  line: number,
): { readonly turns: HTMLCollectionOf<HTMLElement>; readonly at: number } {
  const turns = turnsIn(thread);
  let start = 0;
  let end = turns.length;
  while (start < end) {
    const middle = (start + end) >> 1;
    const { bottom = 0 } = turns[middle]?.getBoundingClientRect() ?? {};
    if (bottom > line) end = middle;
    else start = middle + 1;
  }
  return { turns, at: start };
}

/**
 * The place at the top of the view: 12.5 is the middle of the thirteenth turn. It stays true when
 * the column gets another width, and while what stands above is still being drawn.
 */
export function placeOf(thread: HTMLElement): number | undefined {
  const { top } = thread.getBoundingClientRect();
  const { turns, at } = firstTurnBelow(thread, top);
  const turn = turns[at];
  if (!turn) return undefined;
  const { top: start, height } = turn.getBoundingClientRect();
  return numberOf(turn) + Math.min(1, Math.max(0, (top - start) / height));
}

/** Brings a place to the top of the view; false while its turn is not drawn. */
export function scrollToPlace(thread: HTMLElement, place: number): boolean {
  const turn = thread.querySelector<HTMLElement>(`[data-turn="${Math.floor(place)}"]`);
  if (!turn) return false;
  const { top, height } = turn.getBoundingClientRect();
  const offset = top - thread.getBoundingClientRect().top + (place % 1) * height;
  thread.scrollTo({ top: thread.scrollTop + offset, behavior: 'instant' });
  return true;
}

/** The turns as they are drawn. Each says its number, from which a place in the thread is told. */
const turnsIn = (thread: HTMLElement) =>
  thread.getElementsByClassName('turn') as HTMLCollectionOf<HTMLElement>;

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
  return Number(turn.dataset.turn) + Math.min(1, Math.max(0, (top - start) / height));
}

/** Brings a place to the top of the view; false while its turn is not drawn. */
export function scrollToPlace(thread: HTMLElement, place: number): boolean {
  const turn = thread.querySelector<HTMLElement>(`[data-turn="${Math.floor(place)}"]`);
  if (!turn) return false;
  // What was not seen yet has no height of its own, and would lie elsewhere once it has.
  turn.style.contentVisibility = 'visible';
  const { top, height } = turn.getBoundingClientRect();
  const offset = top - thread.getBoundingClientRect().top + (place % 1) * height;
  thread.scrollTo({ top: thread.scrollTop + offset, behavior: 'instant' });
  return true;
}

/** How much of the way is left behind in one frame. */
const GLIDE_SHARE = 0.2;
/** Turns that come into view late may still move the one that is looked for. */
const FRAMES_AT_REST = 10;

let gliding: AbortController | undefined;

/**
 * Brings a turn smoothly to the top of the view. Its place is looked up in every frame: the turns on
 * the way get their true heights only when they are seen, and some are still being drawn.
 */
export function glideToTurn(thread: HTMLElement, index: number): void {
  gliding?.abort();
  const glide = new AbortController();
  const { signal } = glide;
  gliding = glide;
  for (const input of ['wheel', 'touchmove', 'pointerdown', 'keydown']) {
    thread.addEventListener(input, () => glide.abort(), { signal, passive: true });
  }
  const isStill = getComputedStyle(thread).getPropertyValue('--dur-move') === '0s';
  let framesAtRest = 0;
  const step = () => {
    const turn = thread.querySelector(`[data-turn="${index}"]`);
    if (signal.aborted || !turn) return;
    const margin = Number.parseFloat(getComputedStyle(turn).scrollMarginTop);
    const way = turn.getBoundingClientRect().top - thread.getBoundingClientRect().top - margin;
    const { scrollTop } = thread;
    thread.scrollTop = scrollTop + (isStill || Math.abs(way) < 4 ? way : way * GLIDE_SHARE);
    framesAtRest = thread.scrollTop === scrollTop ? framesAtRest + 1 : 0;
    if (framesAtRest < FRAMES_AT_REST) requestAnimationFrame(step);
    else glide.abort();
  };
  step();
}

/** As far apart as the two clicks of a double one may be, in milliseconds and in pixels. */
const LONGEST = 500;
const FARTHEST = 4;

/** What has opened last over the page, if anything. */
const topmost = (): Element | undefined =>
  [...document.querySelectorAll('[role="dialog"], [role="menu"], [role="listbox"]')].at(-1);

/**
 * Many authors click twice where once is enough. The second click is meant for what the first one was
 * on: it must neither close what that has opened nor press a button in it that nobody has read.
 */
export function dropSecondClicks(): void {
  let last: { readonly press: PointerEvent; readonly over: Element | undefined } | undefined;
  let isSecond = false;
  const look = (press: PointerEvent) => {
    const over = topmost();
    isSecond =
      last !== undefined &&
      last.over !== over &&
      press.timeStamp - last.press.timeStamp < LONGEST &&
      Math.hypot(press.x - last.press.x, press.y - last.press.y) < FARTHEST;
    last = { press, over };
  };
  const drop = (event: PointerEvent) => {
    // The clicks that keys make belong to no pointer.
    if (!isSecond || event.pointerId !== last?.press.pointerId) return;
    // Over a button that is new there, the click itself tells whether it is a second one.
    if (last.over?.contains(event.target as Node) && event.detail < 2) return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  window.addEventListener('pointerdown', look, true);
  for (const type of ['pointerdown', 'pointerup', 'click'] as const) {
    window.addEventListener(type, drop, true);
  }
}

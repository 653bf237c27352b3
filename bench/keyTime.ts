/*
 * Times typing from inside the page: two window listeners turn a key into one number, and the
 * numbers gather in `window.times` until the typing is over. The middle of the sorted numbers then
 * stands for them all.
 */
import type { Locator } from 'playwright-core';

/** How long a key keeps the page from its next frame: its own work, and that of drawing it. */
export async function keyTimes(
  field: Locator,
  text = 'The river keeps what it is given.',
): Promise<readonly number[]> {
  const page = field.page();
  await field.click();
  await page.evaluate(() => {
    const times: number[] = [];
    Object.assign(window, { times });
    const listening = new AbortController();
    const { signal } = listening;
    Object.assign(window, { stopListening: () => listening.abort() });
    let pressed = 0;
    window.addEventListener('keydown', () => (pressed = performance.now()), {
      capture: true,
      signal,
    });
    window.addEventListener(
      'input',
      () => {
        const { port1, port2 } = new MessageChannel();
        let handled = 0;
        // The window is the last stop of a bubbling event, so what the field's own listeners did
        // is already in this time, counted from keydown.
        queueMicrotask(() => {
          handled = performance.now() - pressed;
        });
        requestAnimationFrame(() => {
          const frame = performance.now();
          // The message is handled as a task of its own after the frame's callbacks. The idle wait
          // between key and frame is left out: 3 ms of handling and a frame of 5 ms give 8,
          // however late the frame began.
          port1.onmessage = () => times.push(handled + performance.now() - frame);
          port2.postMessage(null);
        });
      },
      { signal },
    );
  });
  await page.keyboard.type(text, { delay: 25 });
  return page.evaluate(() => {
    const { times, stopListening } = window as unknown as {
      times: number[];
      stopListening: () => void;
    };
    stopListening();
    return times;
  });
}

/** The same for the middle one of many keys. */
export async function keyTime(field: Locator): Promise<number> {
  const times = (await keyTimes(field)).toSorted((a, b) => a - b);
  // With 33 times the index is 16, which leaves sixteen on either side. No times at all give
  // infinity, which cannot pass for a fast key.
  return times[Math.floor(times.length / 2)] ?? Number.POSITIVE_INFINITY;
}

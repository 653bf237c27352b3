import { expect, test } from 'vitest';
import { keepInWindow } from './badgePlace';

test.each([
  [
    { left: 5000, top: 5000 },
    { left: 868, top: 564 },
  ],
  [
    { left: -3, top: 20 },
    { left: 0, top: 20 },
  ],
])('pulls %j back into the window', (place, kept) => {
  expect(keepInWindow(place, { width: 1000, height: 600 })).toEqual(kept);
});

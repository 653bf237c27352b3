import { expect, test } from 'vitest';
import { panelBounds, scaledBounds, standingBounds, usualPlace } from './petBounds';

const screen = { x: 0, y: 25, width: 1440, height: 875 };

test.each([
  ['as asked', 1.5, { x: 100, y: 100 }, 1.5],
  ['never above 2', 3, { x: 100, y: 100 }, 2],
  ['never below 1, even without room', 0.5, { x: 1400, y: 100 }, 1],
  ['no wider than the screen', 2, { x: 1170, y: 100 }, 1.5],
  ['no lower than the screen', 2, { x: 100, y: 555 }, 1.5],
])('the pet grows: %s', (_how, wanted, corner, scale) => {
  const found = scaledBounds(wanted, corner, screen);
  expect(found.scale).toBe(scale);
  expect(found.bounds).toEqual({ ...corner, width: 180 * scale, height: 230 * scale });
});

test('a new pet can grow to its full size where it stands', () => {
  const place = usualPlace(screen);
  expect(place).toEqual({ x: 1052, y: 404 });
  expect(scaledBounds(2, place, screen).scale).toBe(2);
});

test('dragged at 125 %, where every reading and writing rounds outwards, the pet keeps its size', () => {
  const outwards = ({ x, y, width, height }: typeof screen, scale: number) => {
    const [left, top] = [Math.floor(x * scale), Math.floor(y * scale)];
    const [right, bottom] = [Math.ceil((x + width) * scale), Math.ceil((y + height) * scale)];
    return { x: left, y: top, width: right - left, height: bottom - top };
  };
  let given = { x: 101, y: 103, width: 180, height: 230 };
  for (let step = 0; step < 50; step++) {
    const read = outwards(outwards(given, 1.25), 1 / 1.25);
    const { x, y, ...size } = standingBounds(given, read);
    given = { x: x + 1, y: y + 1, ...size };
  }
  expect(given).toEqual({ x: 151, y: 153, width: 180, height: 230 });
  const moved = { ...given, x: 900, width: 181 };
  expect(standingBounds(given, moved)).toEqual({ ...given, x: 900 });
});

test.each([
  ['from its corner', { x: 900, y: 500 }, screen, { x: 700, y: 130, width: 380, height: 600 }],
  ['into the screen', { x: 0, y: 25 }, screen, { x: 0, y: 25, width: 380, height: 600 }],
  [
    'as large as a small screen',
    { x: 40, y: 60 },
    { x: 10, y: 20, width: 300, height: 400 },
    { x: 10, y: 20, width: 300, height: 400 },
  ],
])('the chat grows %s', (_how, corner, area, expected) => {
  expect(panelBounds({ ...corner, width: 180, height: 230 }, area)).toEqual(expected);
});

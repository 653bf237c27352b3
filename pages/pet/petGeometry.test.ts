import { expect, test } from 'vitest';
import {
  draggedScale,
  figureScale,
  handleAnchor,
  handlePlace,
  inwardOffset,
  scaleOfWindow,
} from './petGeometry';

const sizes = [1, 1.3, 2].map((scale) => ({ width: 180 * scale, height: 230 * scale }));

test.each(sizes)('figure and handle stay inside a window of $width by $height', (size) => {
  const scale = figureScale(scaleOfWindow(size), size);
  expect(138.24 * scale).toBeLessThanOrEqual(size.width);
  expect(149.76 * scale).toBeLessThanOrEqual(size.height);
  const { x, y } = handleAnchor(scale, size);
  expect(x + 17).toBeLessThanOrEqual(size.width);
  expect(y + 17).toBeLessThanOrEqual(size.height);
});

test.each([
  [90, 0, 1.5],
  [400, 0, 2],
  [-50, -10, 1],
  [0, 115, 1.5],
])('a handle dragged by %i, %i asks for scale %f', (x, y, scale) => {
  expect(draggedScale(1, { x: 10, y: 10 }, { x: 10 + x, y: 10 + y })).toBe(scale);
});

test('the handle follows the pointer inwards, though not at the smallest size', () => {
  const anchor = { x: 300, y: 400 };
  const pointer = { x: 280, y: 380 };
  expect(inwardOffset(2, pointer, anchor)).toBe(20);
  expect(inwardOffset(1, pointer, anchor)).toBe(0);
  expect(inwardOffset(2, { x: 0, y: 0 }, anchor)).toBe(42);
  expect(handlePlace(anchor, 20, { width: 360, height: 460 })).toEqual({ x: 280, y: 380 });
});

import { expect, test } from 'vitest';
import { clamp, grouped } from './numbers';

test.each([
  [0, '0'],
  [999, '999'],
  [1000, '1,000'],
  [-123456, '-123,456'],
  [1234567.5, '1,234,567.5'],
  [0.12345, '0.123'],
])('%d reads %s', (value, text) => {
  expect(grouped(value)).toBe(text);
});

test('the lower bound holds where the bounds cross', () => {
  expect([clamp(5, 1, 3), clamp(0, 1, 3), clamp(2, 1, 3), clamp(5, 0, -20)]).toEqual([3, 1, 2, 0]);
});

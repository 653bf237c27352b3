import { expect, test } from 'vitest';
import { compareVersionText } from './versionText';

test.each([
  ['2.0.0', '10.0.0', -1],
  ['v1.2.3-beta', '1.2.3', 0],
  ['', '1.0.0', -1],
  ['1.2', '', 0],
])('version %j against %j', (left, right, sign) => {
  expect(Math.sign(compareVersionText(left, right))).toBe(sign);
});

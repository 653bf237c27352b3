import { expect, test } from 'vitest';
import { findLink } from './deepLink';

test.each([
  [' "inkloom://auth/callback?code=1" ', 'inkloom://auth/callback?code=1'],
  ['--url=inkloom://a b', 'inkloom://a'],
  ['INKLOOM://a', undefined],
  ['--no-link', undefined],
])('the link in %j', (text, expected) => {
  expect(findLink(text)).toBe(expected);
});

import { expect, test } from 'vitest';
import { findLink, startCommand } from './deepLink';

test.each([
  [' "inkloom://auth/callback?code=1" ', 'inkloom://auth/callback?code=1'],
  ['--url=inkloom://a b', 'inkloom://a'],
  ['INKLOOM://a', undefined],
  ['--no-link', undefined],
])('the link in %j', (text, expected) => {
  expect(findLink(text)).toBe(expected);
});

test('a link starts the whole workbench, not the host without its pages', () => {
  const argv = ['electron', '/source', '--user-data-dir=/data', '--x'];
  expect(startCommand(argv, '/bin/node')).toEqual([
    '/bin/node',
    ['/source/scripts/start.mjs', '--user-data-dir=/data'],
  ]);
});

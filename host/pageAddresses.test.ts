import { expect, test } from 'vitest';
import { desktopUiUrl, trustedUiUrl } from './pageAddresses';

test.each([
  [' LOCAL ', undefined],
  ['0', undefined],
  [' https://a.cn/desktop/ ', 'https://a.cn/desktop/'],
])('the setting %j names the directory %j', (configured, expected) => {
  expect(desktopUiUrl(configured)).toBe(expected);
});

test.each(['https://a.cn/desktop', 'http://a.cn/', 'https://a.cn/?x', 'https://u:p@a.cn/', 'x'])(
  'the setting %j is refused',
  (configured) => {
    expect(() => desktopUiUrl(configured)).toThrow();
  },
);

test.each([
  ['https://a.cn/desktop/releases/1/index.html', true],
  ['https://a.cn/desktop/..%2Fother/', false],
  ['https://a.cn/desktop/../other/', false],
  ['https://u@a.cn/desktop/', false],
  ['https://b.cn/desktop/', false],
  ['no address', false],
])('%j lies inside the directory: %s', (address, expected) => {
  expect(trustedUiUrl(address, 'https://a.cn/desktop/')).toBe(expected);
});

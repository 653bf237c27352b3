import { expect, test, vi } from 'vitest';

vi.mock('./paths', () => ({
  isDev: false,
  localPageAddress: () => 'file:///app/dist/index.html',
}));
const { desktopUiUrl, isOwnPage, isTrustedPage, trustedUiUrl } = await import('./pageDirectory');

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

test.each([
  ['file:///app/dist/index.html', true, true],
  ['file:///app/dist/index.html#account-migration', true, true],
  ['file:///app/dist/other.html', false, false],
  ['http://127.0.0.1:5178/', false, false],
  ['https://a.cn/desktop/', true, false],
])('an installed workbench trusts %j: %s; a link may lead there: %s', (address, trusted, own) => {
  expect(isTrustedPage(address, 'https://a.cn/desktop/')).toBe(trusted);
  expect(isOwnPage(address)).toBe(own);
});

import { expect, test } from 'vitest';
import { checkedSignInAddress } from './signInPage';

test.each([
  ['https://a.cn/desktop-auth?state=1', 'https://a.cn/', false],
  ['http://127.0.0.1:70/desktop-auth', 'http://127.0.0.1:70', true],
])('%s is the sign-in page of %s', (address, site, isDevLaunch) => {
  expect(checkedSignInAddress(address, site, isDevLaunch)).toBe(address);
});

test.each([
  ['http://a.cn/desktop-auth', 'http://a.cn', true, '授权地址必须使用 HTTPS'],
  ['http://127.0.0.1:70/desktop-auth', 'http://127.0.0.1:70', false, '授权地址必须使用 HTTPS'],
  ['file:///desktop-auth', 'https://a.cn', true, '授权地址必须使用 HTTPS'],
  ['https://b.cn/desktop-auth', 'https://a.cn', false, '授权地址无效'],
  ['https://u:p@a.cn/desktop-auth', 'https://a.cn', false, '授权地址无效'],
  ['https://a.cn/account', 'https://a.cn', false, '授权地址无效'],
])('%s is not opened as the sign-in page of %s', (address, site, isDevLaunch, message) => {
  expect(() => checkedSignInAddress(address, site, isDevLaunch)).toThrow(message);
});

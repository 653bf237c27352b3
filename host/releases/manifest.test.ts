import { expect, test } from 'vitest';
import { validateUiManifest } from './manifest';

const BASE = 'https://a.cn/desktop/';

const manifestOf = (version: string, other: object = {}) => ({
  version,
  bridgeMin: 1,
  bridgeMax: 2,
  capabilities: ['codex'],
  entry: `releases/${version}/index.html`,
  ...other,
});

test.each(['1', '2026.1-b_2', 'a'.repeat(100)])('version %s can run', (version) => {
  const entry = `${BASE}releases/${version}/index.html`;
  expect(validateUiManifest(manifestOf(version), BASE)).toEqual({ version, entry });
});

test.each([
  [undefined, '网页版本与客户端不兼容'],
  [manifestOf('a'.repeat(101)), '网页版本与客户端不兼容'],
  [manifestOf('../1'), '网页版本与客户端不兼容'],
  [manifestOf('1', { bridgeMin: 2 }), '网页版本与客户端不兼容'],
  [manifestOf('1', { bridgeMax: '1' }), '网页版本与客户端不兼容'],
  [manifestOf('1', { capabilities: ['camera'], entry: 'x' }), '网页版本与客户端不兼容'],
  [manifestOf('1', { entry: './releases/1/index.html' }), '网页发布入口无效'],
])('%j is refused: %s', (manifest, reason) => {
  expect(() => validateUiManifest(manifest, BASE)).toThrow(reason);
});

test('a first page that lies outside the directory is refused', () => {
  expect(() => validateUiManifest(manifestOf('1'), 'https://u@a.cn/desktop/')).toThrow(
    '网页发布入口不受信',
  );
});

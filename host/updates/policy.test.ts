import { expect, test } from 'vitest';
import { compareReleases, normalizePolicy } from './policy';

test.each([
  ['v1.2.10', '1.2.9', 1],
  ['1.2', '1.2.0', 0],
  ['1.2.3-beta', '1.2.3', 0],
  ['1.9', 'V1.10', -1],
])('%s beside %s', (left, right, expected) => {
  expect(Math.sign(compareReleases(left, right))).toBe(expected);
});

test.each([
  [
    { minimum_supported_version: 'v2.0.0', reason: ' ', manual_download_url: 'https://a.cn/x' },
    { required: true, minimumSupportedVersion: '2.0.0', manualDownloadUrl: 'https://a.cn/x' },
  ],
  [
    { minimumSupportedVersion: '1.9.9', reason: ' 旧 ', manualDownloadUrl: 'ftp://a.cn/x' },
    { required: false, minimumSupportedVersion: '1.9.9', reason: '旧' },
  ],
  [{ minimumSupportedVersion: 2 }, { required: false }],
  ['no record', { required: false }],
])('the policy %j for 1.9.9', (answer, expected) => {
  expect(normalizePolicy(answer, '1.9.9')).toEqual(expected);
});

import { expect, test } from 'vitest';
import { joinManifest, splitManifest, textToSign } from './signedManifest';

const signature = `${'Ab+/'.repeat(21)}Zz==`;
const earlier = `${'0'.repeat(86)}==`;

test('a published manifest is JSON and gives back exactly what was signed', () => {
  const manifest = {
    version: '1.2.0',
    bridgeMin: 1,
    bridgeMax: 1,
    capabilities: ['workspace'],
    contract: 'c'.repeat(64),
    entry: 'releases/1.2.0/index.html',
    publishedAt: '2026-01-01T00:00:00.000Z',
    files: { 'index.html': 'a'.repeat(64), '第一章 "新".js': 'b'.repeat(64) },
  };
  const signed = textToSign(manifest);
  const published = joinManifest(signed, signature);
  expect(JSON.parse(published)).toEqual({ ...manifest, signature });
  expect(splitManifest(published)).toEqual({ signed, signature });
  expect(splitManifest(published.trimEnd())).toEqual({ signed, signature });
});

test.each([
  ['no signature', '{"version":"1"}', undefined],
  ['one that is no 64 bytes', '{"version":"1","signature":"QUJD"}', undefined],
  ['one that is not the last field', `{"a":1,"signature":"${signature}","b":2}`, undefined],
  ['words after the end', `{"a":1,"signature":"${signature}"} more`, undefined],
  [
    'two, of which the last one counts',
    `{"a":1,"signature":"${earlier}","signature":"${signature}"}`,
    `{"a":1,"signature":"${earlier}"`,
  ],
])('a manifest with %s', (_, text, signed) => {
  expect(splitManifest(text)).toEqual(signed && { signed, signature });
});

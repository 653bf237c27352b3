import { expect, test } from 'vitest';
import { mayRecordAudio } from './permissionRules';

test.each([
  ['the microphone', {}, true],
  ['a camera beside it', { mediaTypes: ['audio', 'video'] }, false],
  ['a frame inside the page', { isMainFrame: false }, false],
  ['another site', { securityOrigin: 'https://b.cn', requestingUrl: 'https://b.cn/' }, false],
])('recording by %s', (_what, difference, expected) => {
  const question = {
    isMainFrame: true,
    mediaTypes: ['audio'],
    securityOrigin: 'http://127.0.0.1:5178',
    requestingUrl: undefined,
    ...difference,
  };
  expect(mayRecordAudio(question, ['http://127.0.0.1:5178'], '')).toBe(expected);
});

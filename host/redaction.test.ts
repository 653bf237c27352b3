import { expect, test } from 'vitest';
import { truncateLog } from './redaction';

test.each([
  ['key sk-abcdefghijklmnop end', 'key sk-*** end'],
  ['Authorization: Bearer abcdefghijklm', 'Authorization: Bearer ***'],
  ['password=1234567', 'password=1234567'],
  ['password=12345678', 'password=***'],
  ['access_token=abcdefgh12', 'access_token=***'],
  ['{"Key" : "x", "accessToken":"y"}', '{"Key" : "***", "accessToken":"***"}'],
  ['mytokenabcdefghij', 'mytokenabcdefghij'],
  ['\u001b[31m红\u001b[0m ', '红'],
])('%j is kept as %j', (text, expected) => {
  expect(truncateLog(text)).toBe(expected);
});

test('a long output is cut', () => {
  expect(truncateLog('a'.repeat(2401))).toBe(`${'a'.repeat(2400)}\n...`);
});

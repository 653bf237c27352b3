import { expect, test } from 'vitest';
import { normalizeAppConfig } from './appConfig';
import { findLink } from './auth/deepLink';
import { limitData, originAndPath } from './devLog';
import { mayRecordAudio } from './permissionRules';
import { truncateLog } from './redaction';
import { compareVersionText } from './versionText';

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

test.each([
  ['2.0.0', '10.0.0', -1],
  ['v1.2.3-beta', '1.2.3', 0],
  ['', '1.0.0', -1],
  ['1.2', '', 0],
])('version %j against %j', (left, right, sign) => {
  expect(Math.sign(compareVersionText(left, right))).toBe(sign);
});

test.each([
  [' "inkloom://auth/callback?code=1" ', 'inkloom://auth/callback?code=1'],
  ['--url=inkloom://a b', 'inkloom://a'],
  ['INKLOOM://a', undefined],
  ['--no-link', undefined],
])('the link in %j', (text, expected) => {
  expect(findLink(text)).toBe(expected);
});

test.each([
  ['not a record', [], false, {}],
  ['nothing nested', { values: { a: 1, b: null, c: {}, d: [1] } }, false, { a: 1, b: null }],
  ['no prompts in development', { values: { agent_prompt_task: 'x', b: true } }, true, { b: true }],
])('the configuration holds %s', (_what, answer, development, values) => {
  expect(normalizeAppConfig(answer, development).values).toEqual(values);
});

test.each([
  [{ values: { feedback_url: 'https://a.cn' }, feedbackUrl: 'https://b.cn' }, 'https://a.cn/'],
  [{ feedbackUrl: ' https://b.cn/x ' }, 'https://b.cn/x'],
  [{ values: { feedback_url: 'mailto:a@b.cn' }, feedbackUrl: 'https://b.cn' }, /inkloom/],
])('the feedback address of %j', (answer, expected) => {
  expect(normalizeAppConfig(answer, false).feedbackUrl).toMatch(expected);
});

test('data for the log is cut to a safe size', () => {
  const shared = { x: 1 };
  const deep = { a: { b: { c: { d: { e: { f: { g: {} } } } } } } };
  expect(
    limitData([shared, shared, 'a'.repeat(5000), new Error('x'), 5n, { gone: undefined }]),
  ).toEqual([{ x: 1 }, '[Circular]', `${'a'.repeat(4000)}...(truncated)`, {}, '5', {}]);
  expect(JSON.stringify(limitData(deep))).toContain('"g":"[MaxDepth]"');
  expect(limitData(Array(200).fill(0))).toHaveLength(100);
});

test.each([
  ['https://a.cn/b?token=1#c', 'https://a.cn/b'],
  ['file:///a/b.html#x', 'file:///a/b.html'],
  ['no address', '[invalid-url]'],
])('the log shows %j as %j', (address, expected) => {
  expect(originAndPath(address)).toBe(expected);
});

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

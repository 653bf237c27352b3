import { expect, test } from 'vitest';
import { createRunMessageSnapshot, normalizeRunMessageSnapshot } from './runMessage';

test.each([
  ['4000 emoji stay whole', '📖'.repeat(4000), '📖'.repeat(4000), false],
  ['the 4001st character goes', '字'.repeat(4001), '字'.repeat(4000), true],
  ['blanks alone are no message', ' \n ', null, false],
  ['blanks around a word stay', ' 写 ', ' 写 ', false],
  ['broken characters are replaced', 'a\0b\ud83dc', 'a\ufffdb\ufffdc', false],
])('%s', (_what, message, userMessage, userMessageTruncated) => {
  expect(createRunMessageSnapshot(message, 'manual')).toEqual({
    userMessage,
    userMessageTruncated,
    messageSource: 'manual',
  });
});

test.each([
  [{ userMessage: '写', messageSource: 'elsewhere' }, undefined],
  [{ messageSource: 'manual' }, undefined],
  [
    { userMessage: '写', userMessageTruncated: true, messageSource: 'subagent', parentRunId: 'p' },
    { userMessage: '写', userMessageTruncated: true, messageSource: 'subagent', parentRunId: 'p' },
  ],
])('a received snapshot %j', (value, expected) => {
  expect(normalizeRunMessageSnapshot(value)).toEqual(expected);
});

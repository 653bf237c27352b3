import { expect, test } from 'vitest';
import { normalizeAppConfig } from './appConfig';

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

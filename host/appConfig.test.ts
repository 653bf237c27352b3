import { expect, onTestFinished, test, vi } from 'vitest';
import { getAppConfig, normalizeAppConfig } from './appConfig';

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

test('the settings stay as they were while nobody can be asked for them', async () => {
  const ask = vi.spyOn(globalThis, 'fetch').mockRejectedValue(new Error('fetch failed'));
  onTestFinished(() => ask.mockRestore());
  expect((await getAppConfig()).values).toEqual({});
  ask.mockResolvedValueOnce(Response.json({ values: { run_stop_loss_tool_calls: 500 } }));
  await getAppConfig();
  ask.mockResolvedValueOnce(new Response('', { status: 503 }));
  expect((await getAppConfig()).values).toEqual({ run_stop_loss_tool_calls: 500 });
});

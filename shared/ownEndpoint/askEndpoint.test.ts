import { expect, test } from 'vitest';
import { askEndpoint } from './askEndpoint';

test.each([
  ['雾散了。', '雾散了。'],
  ['<think>他想要什么？</think>\n\n雾散了。', '雾散了。'],
  ['他想要什么？\n</think>\n\n雾散了。', '雾散了。'],
  ['<think>还没想完', ''],
  [[{ type: 'text', text: '雾散了。' }], '雾散了。'],
  [null, null],
])('of the answer %j an author sees %j', async (content, expected) => {
  const answer = { choices: [{ message: { content, images: [] }, finish_reason: 'stop' }] };
  const post = async () => ({ status: 200, body: new Blob([JSON.stringify(answer)]).stream() });
  const { choices } = await askEndpoint({ url: 'http://a.cn', key: '', post }, {});
  expect(choices).toEqual([{ message: { content: expected, images: [] }, finish_reason: 'stop' }]);
});

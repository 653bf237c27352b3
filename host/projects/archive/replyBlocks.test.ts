import { expect, test } from 'vitest';
import { extractProjectSiteBlock, stripProjectSiteFragment } from './replyBlocks';

const block = (body: string, info = 'inkloom-project-site') => `\`\`\`${info}\n${body}\n\`\`\``;
const named = (name: string) => JSON.stringify({ profile: { name } });
const quoting = JSON.stringify({ cover: 'a.png', todos: [{ label: '```js\n1\n```' }] }, null, 1);

test.each([
  ['no report', '写好了。 ', '写好了。 ', null],
  ['other code at the end', `见下\n${block('{"a":1}', 'json')}`, undefined, null],
  ['a block in the middle', `前\n${block(named('甲'))}\n后 `, '前\n\n后', named('甲')],
  [
    'an info word in capitals',
    `前\n${block(named('甲'), 'json INKLOOM-PROJECT-SITE')}`,
    '前',
    named('甲'),
  ],
  ['the last of two valid blocks', block(named('甲')) + block(named('乙')), '', named('乙')],
  ['a valid block before a broken one', block(named('甲')) + block('{'), '', named('甲')],
  ['only broken blocks', `前${block('{')}${block('[')}`, '前', '{'],
  ['a block whose texts quote a fence', `前\n${block(quoting)}\n后`, '前\n\n后', quoting],
  ['an unclosed block', `前\n\n\`\`\`inkloom-project-site\n${named('甲')}`, '前', named('甲')],
  ['an unclosed block that breaks off', '前\n```inkloom-project-site\n{"profile":', '前', null],
  ['the marker in a sentence', '前 inkloom-project-site {', undefined, null],
  ['a bare object', `前 {a}\n\n${named('甲')}\n`, '前 {a}', named('甲')],
  ['a bare object behind a block', `${block(named('甲'))}${named('乙')}`, '', named('乙')],
  ['JSON that is the answer itself', '前\n{"answer": 1}', undefined, null],
  ['an answer about the people', '人物如下：\n{"characters": ["洛恩"]}', undefined, null],
  [
    'an answer of the author’s own form',
    '{"characters":{"主角":{"姓名":"洛恩"}}}',
    undefined,
    null,
  ],
  ['a lone brace before the object', `前 }\n${named('甲')}`, undefined, null],
])('%s', (_what, reply, content, payload) => {
  const found = extractProjectSiteBlock(reply);
  expect(found.content).toBe(content ?? reply);
  expect(found.payload?.trim() ?? null).toBe(payload);
});

test.each([
  ['写到一半\n{ "profile" : {"name": "雾', '写到一半'],
  ['写到一半\n{"archive": {"settings": {"rules": [', '写到一半'],
  [`写完了\n${named('甲')}`, undefined],
  ['写完了 {"answer": ', undefined],
])('a stopped reply %j', (reply, expected) => {
  expect(stripProjectSiteFragment(reply)).toBe(expected ?? reply);
});

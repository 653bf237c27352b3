import { expect, test } from 'vitest';
import { goalOf } from './goalCommand';
import {
  fileReferencesFromInstruction,
  findMentions,
  skillNamesFromInstruction,
  withoutSkillKeys,
} from './mentions';

const PATHS = ['正文', '正文/第 1 章.md', '正文/第 1 章.md.bak', '人物.md'];

test.each([
  ['a name with blanks', '改 @正文/第 1 章.md 的开头', ['正文/第 1 章.md']],
  ['the longest path counts', '@正文/第 1 章.md.bak', ['正文/第 1 章.md.bak']],
  ['a comma right behind', '@人物.md，还有 @正文。', ['人物.md', '正文']],
  ['words right behind', '@人物.md里的', ['人物.md']],
  ['a file that is not there yet', '@正文/第9章.md，写它', ['正文/第9章.md']],
  ['a person is no file', '@张三 你好', []],
  ['words right before', '参考@人物.md 和（@正文）', ['人物.md', '正文']],
  ['a name in a sentence', '他在微博上@林夏.北岭', []],
  ['an address is no mention', 'a@b.md', []],
  ['a book of the library', '@图书馆/某书 @x.MD', ['x.MD']],
])('files in a message: %s', (_what, text, expected) => {
  expect(fileReferencesFromInstruction(text, PATHS).map(({ path }) => path)).toEqual(expected);
});

test('only what the work does not hold may be something else than a file', () => {
  const text = '@人物.md 里 @林夏/@陈默 同时被点名';
  expect(fileReferencesFromInstruction(text, PATHS).map(({ isGuess }) => isGuess)).toEqual([
    undefined,
    true,
  ]);
});

test('a message can be put together again from its mentions', () => {
  const text = '/builtin/outline 看 @图书馆/某书 和 @正文/第 1 章.md。';
  expect(findMentions(text, PATHS).map(({ start, end }) => text.slice(start, end))).toEqual([
    '/builtin/outline',
    '@图书馆/某书',
    '@正文/第 1 章.md',
  ]);
});

test('skills are asked for by name; the goal directive is none', () => {
  const text = '/goal /goals /builtin/goal 和/或 /local/ab_1 /goals';
  expect(skillNamesFromInstruction(text)).toEqual(['goals', 'builtin/goal', 'local/ab_1']);
  const paths = '/正文/第3章.md /tmp/x /a.md /builtin/a/b';
  expect(skillNamesFromInstruction(`/去AI味，改 ${paths} /builtin/去AI味`)).toEqual([
    '去AI味',
    'builtin/去AI味',
  ]);
});

test('Chinese words may stand right beside a skill or the goal', () => {
  const text = '请用/builtin/去AI味把这段改一下，/user/2259cc07-605e看看 夜/外 /goal写完第一卷';
  expect(skillNamesFromInstruction(text)).toEqual(['builtin/去AI味', 'user/2259cc07-605e']);
  const goals = [
    '/goal写完',
    '/goal：写完',
    '/goal 写完',
    '/goal《雾渡》',
    '/goal',
    '/goals',
    '/goal.md',
  ];
  expect(goals.map(goalOf)).toEqual(['写完', '写完', '写完', '《雾渡》', '', undefined, undefined]);
});

test('a title has no use for the keys of skills and the folders of files', () => {
  const text = '/user/2259cc07-605e 试一试 /去AI味 和 /builtin/create-skill';
  expect(withoutSkillKeys(text)).toBe(' 试一试 /去AI味 和 ');
  expect(withoutSkillKeys('改 @正文/第 1 章.md 的开头', PATHS)).toBe('改 第 1 章.md 的开头');
});

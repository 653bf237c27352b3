import { describe, expect, test } from 'vitest';
import { entryDirectoryHint, rankFiles, scoreFileMention, subsequenceSpan } from './fileRanking';
import { lineRangeLabel, modelCapabilityTags, readerCountLabel } from './labels';
import { detectMentionTrigger, insertionBehind, isWrittenOn } from './mentionTrigger';
import {
  type ComposerSkill,
  draftSkills,
  isSkillUsable,
  skillDirectiveKey,
  skillOfDirective,
  skillTooltip,
} from './skills';

test.each([
  ['请看 @章节/第一章', '@章节/第一章', false],
  ['参考@第一章', '@第一章', true],
  ['/', '/', false],
  ['他/她', undefined],
  ['写信给 bo-1@qq', undefined],
  ['@a.md ', undefined],
])('before the caret in "%s"', (text, word, isWithinText?) => {
  const trigger = detectMentionTrigger(`${text}。`, text.length);
  expect(trigger && text.slice(trigger.start, trigger.end)).toBe(word);
  expect(trigger?.isWithinText).toBe(isWithinText);
});

test.each([
  ['大纲.md，改短一点', true],
  ['大纲.md改短一点', true],
  ['图书馆/北岭旧案的开头', true],
  ['林夏，你好', true],
  ['大纲', false],
  ['正文/第九十章', false],
])('behind the "@" of "%s", the author looks for nothing: %s', (query, expected) => {
  expect(isWrittenOn(query, [{ path: '大纲.md' }, { path: '正文' }])).toBe(expected);
});

test.each([
  ['看 ', '@a.md ', '看 @a.md '],
  ['看', '@a.md ', '看 @a.md '],
  ['参考', '参考 @图书馆/渡口 的拆书资料，', '参考 @图书馆/渡口 的拆书资料，'],
  ['參考', '参考 @图书馆/渡口 的拆书资料，', '參考 @图书馆/渡口 的拆书资料，'],
  ['', '/goal ', '/goal '],
])('behind "%s", the choice %s', (before, choice, expected) => {
  expect(before + insertionBehind(before, choice)).toBe(expected);
});

describe('files for a mention', () => {
  const entry = (path: string, kind: 'file' | 'directory' = 'file') => ({
    kind,
    path,
    name: path.split('/').at(-1) ?? path,
  });

  test.each([
    ['', entry('正文', 'directory'), 17],
    ['readme.md', entry('docs/README.md'), 0],
    ['docs', entry('docs', 'directory'), 16],
    ['readme', entry('README.md'), 11],
    ['readme', entry('docs/readme-old.md'), 12],
    ['夜', entry('正文/第十二夜.md'), 27],
    ['正文', entry('正文/第十二夜.md'), 47],
    ['chapter01', entry('正文/chapter-01.md'), 62],
    ['ch1', entry('正文/chapter-01.md'), 98],
    ['伏笔', entry('README.md'), undefined],
  ])('"%s" and %o', (query, file, expected) => {
    expect(scoreFileMention(file, query)).toBe(expected);
  });

  test('are ordered by how well they match, then by path', () => {
    const files = ['b/夜.md', '第10夜.md', '第9夜.md', '伏笔.md'].map((path) => entry(path));
    expect(rankFiles(files, '夜', 3).map(({ path }) => path)).toEqual([
      'b/夜.md',
      '第9夜.md',
      '第10夜.md',
    ]);
    expect(entryDirectoryHint(entry('人物/主角/闻苇.md'))).toBe('人物/主角');
    expect(entryDirectoryHint(entry('人物', 'directory'))).toBe('');
  });

  test('characters may lie apart', () => {
    const spans = ['a-b-c', 'xabcx', 'abd'].map((text) => subsequenceSpan('abc', text));
    expect(spans).toEqual([2, 0, undefined]);
  });
});

describe('skills', () => {
  const skill = (fields: Partial<ComposerSkill>): ComposerSkill => ({
    id: 'polish',
    name: '对白打磨',
    ...fields,
  });

  test.each([
    ['free mode allows every skill', {}, undefined, true],
    ['an expert allows its own', {}, [' Polish '], true],
    ['and no other', {}, [], false],
    ['one that is not there yet', { availability: 'installing' }, ['polish'], false],
    ['one that was removed', { installed: false }, undefined, false],
    [
      'a foreign one by name',
      { source: 'community', skillKey: 'community/7' },
      ['对白打磨'],
      false,
    ],
    ['a foreign one by key', { source: 'user', skillKey: 'user/7' }, ['user/7'], true],
  ])('%s', (_, fields, allowed, expected) => {
    expect(isSkillUsable(skill(fields), allowed)).toBe(expected);
  });

  test('are asked for by key, else by an id or name that can stand in a text', () => {
    expect(skillDirectiveKey(skill({ skillKey: 'builtin/polish' }))).toBe('builtin/polish');
    expect(skillDirectiveKey(skill({ id: '打磨 1' }))).toBe('对白打磨');
    expect(skillOfDirective([skill({})], 'POLISH')?.name).toBe('对白打磨');
  });

  test('of the author’s own keep their name in a draft, a removed one by its key alone', () => {
    const removed = { installed: false, removed: true };
    const gone = skill({ id: '7', skillKey: 'user/7', source: 'user', ...removed });
    const known = draftSkills([skill({ id: 'other', name: '别的' }), gone], []);
    const found = ['other', '对白打磨', 'user/7'].map((name) => skillOfDirective(known, name));
    expect(found).toEqual([undefined, undefined, gone]);
    expect(skillTooltip(gone)).toBe('对白打磨（已移除）');
  });
});

test('figures are told in few words', () => {
  expect([undefined, 9999.6, 12_345, 1_234_567].map(readerCountLabel)).toEqual([
    '',
    '在读 10000',
    '在读 1.2万',
    '在读 123万',
  ]);
  expect(lineRangeLabel({ range: { startLine: 12, endLine: 12 } })).toBe('L12');
  expect(lineRangeLabel({ range: { startLine: 3, endLine: 9 } })).toBe('L3-L9');
  expect(modelCapabilityTags({ image: true, contextWindow: 200_000, reasoning: false })).toEqual([
    '可读图',
    '200K 上下文',
  ]);
});

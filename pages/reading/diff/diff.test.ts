import { describe, expect, test } from 'vitest';
import type { ProjectFileChange } from '../../../shared/records/file';
import { type SideBySideRow, sideBySideRows } from './sideBySide';
import {
  changeActionLabel,
  countChangedLines,
  groupChangesByPath,
  summarizeFileChanges,
} from './touchedFiles';

const numbered = (count: number, mark = '行') =>
  Array.from({ length: count }, (_, i) => `${mark}${i + 1}`);
const compare = (previous: readonly string[], next: readonly string[]) =>
  sideBySideRows({ previousContent: previous.join('\n'), nextContent: next.join('\n') });

/** "=2/3" is an equal row of old line 2 and new line 3. */
const inShort = (row: SideBySideRow) => {
  if (row.kind === 'fold') return `…${row.hiddenLines}`;
  const mark = { equal: '=', replace: '~', delete: '-', insert: '+' }[row.kind];
  return `${mark}${row.oldLine ?? ''}/${row.newLine ?? ''}`;
};

describe('two texts side by side', () => {
  const chapter = numbered(21);
  test.each([
    ['equal texts are one fold', chapter, chapter, ['…21']],
    [
      'a change keeps three lines around it',
      chapter,
      chapter.with(10, '改'),
      ['…7', '=8/8', '=9/9', '=10/10', '~11/11', '=12/12', '=13/13', '=14/14', '…7'],
    ],
    ['removed at the end', ['a', 'b', 'c'], ['a', 'b'], ['=1/1', '=2/2', '-3/']],
    [
      'the tail has its own numbers',
      ['a', 'z'],
      ['a', 'b', 'c', 'z'],
      ['=1/1', '+/2', '+/3', '=2/4'],
    ],
    ['of two ways, the old line goes first', ['a', 'b'], ['b', 'a'], ['-1/', '=2/1', '+/2']],
    ['a new file', [], ['a'], ['+/1']],
  ])('%s', (_, previous, next, expected) => {
    expect(compare(previous, next).map(inShort)).toEqual(expected);
  });

  test('a long text that was written anew is one change', () => {
    const rows = compare(numbered(1500), numbered(1500, '新'));
    expect(rows).toHaveLength(1500);
    expect(rows.every(({ kind }) => kind === 'replace')).toBe(true);
  });

  test('a paragraph that says the same in other words stands beside the old one', () => {
    const previous = [
      '雾很重，桥上有人。',
      '',
      '他没有回头。',
      '',
      '沈砚把刀放在桌上。',
      '',
      '钟响了三下。',
      '',
      '',
    ];
    const next = [
      '桥上有人，雾很重，他没有动。',
      '',
      '沈砚把刀搁在桌上。',
      '',
      '外面钟响了三下。',
      '',
    ];
    const rows = ['~1/1', '=2/2', '-3/', '-4/', '~5/3', '=6/4', '~7/5', '=8/6', '-9/'];
    expect(compare(previous, next).map(inShort)).toEqual(rows);
  });

  test('two changes at the ends of a long text are two changes', () => {
    const book = numbered(900).flatMap((line) => [line, '']);
    const next = book.with(0, '改').toSpliced(1790, 0, '又一行', '');
    const changed = compare(book, next).filter(({ kind }) => kind !== 'equal' && kind !== 'fold');
    expect(changed.map(inShort)).toEqual(['~1/1', '+/1790', '+/1791']);
  });

  test('other line ends change no word', () => {
    const rows = sideBySideRows({ previousContent: '一\r\n二\r\n', nextContent: '一\n三\n' });
    expect(rows.map(inShort)).toEqual(['=1/1', '~2/2', '=3/3']);
  });

  test('places of a long text keep the numbers of their lines', () => {
    const diff = '--- old\n+++ new\n@@ -3 +3 @@\n 一\n-二\n+三\n@@ -900 +900 @@\n 四\n+五';
    expect(sideBySideRows({ diff }).map(inShort)).toEqual(['=3/3', '~4/4', '=900/900', '+/901']);
  });

  test('given texts win over those of the diff', () => {
    const diff = '--- before\n+++ after\n-旧\n+新';
    expect(sideBySideRows({ diff }).map(inShort)).toEqual(['~1/1']);
    expect(sideBySideRows({ diff, previousContent: '' }).map(inShort)).toEqual(['+/1']);
  });
});

const change = (
  path: string,
  action: ProjectFileChange['action'],
  diff = '',
): ProjectFileChange => ({
  id: `${path}-${action}`,
  path,
  action,
  diff,
  status: 'applied',
});

const paragraphs = numbered(14).join('\n\n');
test.each([
  ['one changed paragraph', paragraphs, paragraphs.replace('行7', '改'), '+1 −1'],
  ['one added paragraph', paragraphs, paragraphs.replace('行7', '行7\n\n又一行'), '+1 −0'],
  ['more room between two', paragraphs, paragraphs.replace('行7', '\n \n行7'), '+0 −0'],
  ['a new chapter', undefined, '# 雾\n\n雾很大。\n', '+2 −0'],
  ['a chapter that is gone', '# 雾\n\n雾很大。\n', undefined, '+0 −2'],
])('lines are counted as a reader would: %s', (_what, previousContent, nextContent, expected) => {
  const { additions, deletions } = countChangedLines({ previousContent, nextContent });
  expect(`+${additions} −${deletions}`).toBe(expected);
});

test('a removed scene break counts as a line, also in a record without texts', () => {
  const diff = '--- before\n+++ after\n-雾\n----\n+雾起\n++1';
  expect(countChangedLines({ diff })).toEqual({ additions: 2, deletions: 2 });
});

test('a picture that is gone can be brought back with the documents', () => {
  const changes = [change('新.png', 'create'), change('封面.png', 'delete')];
  const files = summarizeFileChanges([{ type: 'file-change', at: '', changes }]);
  expect(files.map(({ path }) => path)).toEqual(['封面.png']);
});

test('changes are told file by file', () => {
  const changes = [
    change('a.md', 'create', '+一\n+二'),
    change('b.md', 'delete', '-一'),
    change('a.md', 'modify', '-一'),
  ];
  const files = groupChangesByPath(changes);
  expect(files).toMatchObject([
    { path: 'a.md', additions: 2, deletions: 1 },
    { path: 'b.md', additions: 0, deletions: 1 },
  ]);
  expect(files.map(changeActionLabel)).toEqual(['新增', '删除']);
});

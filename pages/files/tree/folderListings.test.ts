import { expect, test } from 'vitest';
import type { ProjectFileEntry } from '../../../shared/records/file';
import { type Tree, treeRows, withUnopened } from './folderListings';

const file = (path: string): ProjectFileEntry => ({
  path,
  name: path.split('/').at(-1) ?? '',
  kind: 'file',
  updatedAt: '',
});
const folder = (path: string): ProjectFileEntry => ({ ...file(path), kind: 'directory' });

const tree: Tree = {
  listings: new Map([
    ['', [folder('人物库'), folder('正文'), folder('设计库'), file('README.md')]],
    ['正文', [folder('正文/第一卷'), file('正文/序.md')]],
    ['正文/第一卷', [file('正文/第一卷/12-卖伞人.md')]],
    ['设计库', [file('设计库/第007渡.md')]],
  ]),
  expanded: new Set(['正文', '人物库']),
  errors: new Map([['人物库', '读不出来']]),
};
const inShort = (filter: string) =>
  treeRows(tree, filter).map((row) =>
    row.kind === 'error' ? `!${row.message}` : `${'·'.repeat(row.depth)}${row.entry.name}`,
  );

test.each([
  ['', ['人物库', '!读不出来', '正文', '·第一卷', '·序.md', '设计库', 'README.md']],
  [' 卖伞 ', ['正文', '·第一卷', '··12-卖伞人.md']],
  ['readme', ['README.md']],
  ['设计库', ['设计库', '·第007渡.md']],
  ['第7渡', ['设计库', '·第007渡.md']],
  ['没有', []],
])('the filter %j leaves %j', (filter, rows) => {
  expect(inShort(filter)).toEqual(rows);
});

test('a filter finds what lies in folders that were never opened', () => {
  const files = [
    folder('正文'),
    file('正文/序.md'),
    folder('正文/第一卷'),
    file('正文/第一卷/12-卖伞人.md'),
    file('README.md'),
  ];
  const opened = new Map([['', [folder('正文'), file('新写的伞.md')]]]);
  const listings = withUnopened(opened, files);
  expect(listings.get('正文')?.map(({ name }) => name)).toEqual(['第一卷', '序.md']);
  const rows = treeRows({ listings, expanded: new Set(), errors: new Map() }, '伞');
  expect(rows.map((row) => row.kind === 'entry' && row.entry.name)).toEqual([
    '正文',
    '第一卷',
    '12-卖伞人.md',
    '新写的伞.md',
  ]);
});

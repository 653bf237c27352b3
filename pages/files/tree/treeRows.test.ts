import { expect, test } from 'vitest';
import type { ProjectFileEntry } from '../../../shared/records/file';
import { type Tree, treeRows } from './treeRows';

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
    ['设计库', [file('设计库/渡口.md')]],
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
  ['设计库', ['设计库', '·渡口.md']],
  ['没有', []],
])('the filter %j leaves %j', (filter, rows) => {
  expect(inShort(filter)).toEqual(rows);
});

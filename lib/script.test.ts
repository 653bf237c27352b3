import { expect, test } from 'vitest';
import {
  countShotRows,
  dramaEpisodeId,
  dramaEpisodeIds,
  episodeIdFromCell,
  episodeLabel,
  parseCharacterSections,
  parseFirstMarkdownTable,
  parseMarkdownTables,
  parseReviewVerdict,
  reviewLabel,
} from './script';

test.each([
  [dramaEpisodeId, 'ep12-终.md', 'EP012'],
  [dramaEpisodeId, '第1集.md', 'EP001'],
  [dramaEpisodeId, '第十二集 夜班.md', 'EP012'],
  [dramaEpisodeId, '分集大纲.md', null],
  [episodeIdFromCell, '第 3 集', 'EP003'],
  [episodeIdFromCell, '07', 'EP007'],
  [episodeIdFromCell, '三', null],
  [episodeLabel, 'EP001', 'EP01'],
  [episodeLabel, 'EP123', 'EP123'],
  [episodeLabel, '序章', '序章'],
])('%o reads the episode of %s as %s', (read, text, expected) => {
  expect(read(text)).toBe(expected);
});

test.each([
  ['第41-45集.md', ['EP041', 'EP042', 'EP043', 'EP044', 'EP045']],
  ['EP41-43 认亲.md', ['EP041', 'EP042', 'EP043']],
  ['第九集至第十一集.md', ['EP009', 'EP010', 'EP011']],
  ['第1～2集-审稿.md', ['EP001', 'EP002']],
  ['EP12-3.md', ['EP012']],
  ['EP1-2稿.md', ['EP001']],
  ['EP001-0801.md', ['EP001']],
  ['EP5.md', ['EP005']],
  ['人物.md', []],
])('%s stands for %j', (name, ids) => {
  expect(dramaEpisodeIds(name)).toEqual(ids);
});

test.each([
  ['结论：有条件通过', '有条件通过'],
  ['先前通过，本次 Rejected', '退回'],
  ['pass', '通过'],
  ['结论：不通过', '退回'],
  ['初稿未通过，修改后通过', '通过'],
  ['# 审稿\n结论：通过\n- 林晚拒绝签字的一场太长', '通过'],
  ['林晚通过了考核。\n## 结论\n\n拒绝', '退回'],
  ['', '未审'],
])('the review %j reads %s', (text, label) => {
  expect(reviewLabel(parseReviewVerdict(text))).toBe(label);
});

test('the first table is read up to its end, without empty rows', () => {
  const text =
    '集纲\r\n| 集 | 事件 |\r\n|---|:-:|\r\n| 1 | a\\|b |\r\n| | |\r\n| 2 |\r\n完\r\n| 3 | c |';
  expect(parseFirstMarkdownTable(text)).toEqual({
    headers: ['集', '事件'],
    rows: [['1', 'a\\', 'b'], ['2']],
  });
  const empty = '| a |\n|---|\n完\n| b |\n|---|\n| 1 |';
  expect(parseFirstMarkdownTable(empty)).toBeNull();
  expect(parseMarkdownTables(empty)[1]).toEqual({ headers: ['b'], rows: [['1']] });
});

test('each person of a document gets a card, with the headings below the name', () => {
  const lines = [
    '# 人物库',
    '## 1. 林晚',
    '身份：记者',
    '### 欲望',
    '查明真相',
    '## 人物关系（全）',
    '林晚与赵四是宿敌',
    '## **角色：赵四**',
    '反派',
  ];
  expect(parseCharacterSections(lines.join('\n'))).toEqual([
    { name: '林晚', content: lines.slice(1, 5).join('\n') },
    { name: '赵四', content: lines.slice(7).join('\n') },
  ]);
});

test.each([
  ['| 镜号 | 画面 |\n|---|---|\n| SH01 | 门开了 |\n| 2 | 人进 |', 2],
  ['SH01 门开了，SH02、SH03 人进，sh04 不算', 3],
])('the shots of %j', (text, shots) => {
  expect(countShotRows(text)).toBe(shots);
});

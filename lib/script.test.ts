import { expect, test } from 'vitest';
import {
  countShotRows,
  dramaEpisodeId,
  dramaEpisodeIds,
  episodeIdsFromCell,
  episodeLabel,
  episodesOfFile,
  parseCharacterSections,
  parseFirstMarkdownTable,
  parseMarkdownTables,
  parseReviewVerdict,
  reviewLabel,
  reviewVerdict,
} from './script';

test.each([
  [dramaEpisodeId, 'ep12-终.md', 'EP012'],
  [dramaEpisodeId, '第1集.md', 'EP001'],
  [dramaEpisodeId, '第十二集 夜班.md', 'EP012'],
  [dramaEpisodeId, '分集大纲.md', null],
  [episodeIdsFromCell, '第 3 集', ['EP003']],
  [episodeIdsFromCell, '07', ['EP007']],
  [episodeIdsFromCell, '9-11', ['EP009', 'EP010', 'EP011']],
  [episodeIdsFromCell, '**8**', ['EP008']],
  [episodeIdsFromCell, '三', []],
  [episodeLabel, 'EP001', 'EP01'],
  [episodeLabel, 'EP123', 'EP123'],
  [episodeLabel, '序章', '序章'],
])('%o reads the episode of %s as %s', (read, text, expected) => {
  expect(read(text)).toEqual(expected);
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
  ['Ep 05-30天之约.md', ['EP005']],
  ['人物.md', []],
])('%s stands for %j', (name, ids) => {
  expect(dramaEpisodeIds(name)).toEqual(ids);
});

test.each([
  ['05-剧本/01 离婚协议.md', ['EP001']],
  ['我的剧本/一、离婚协议.txt', ['EP001']],
  ['剧本/（十二）归来.md', ['EP012']],
  ['剧本/一念之差.md', []],
  ['剧本/EP2 13楼.md', ['EP002']],
  ['剧本/2稿.md', []],
  ['剧本/1-3集.md', ['EP001', 'EP002', 'EP003']],
  ['剧本/01-02 合订.md', ['EP001', 'EP002']],
  ['剧本/EP1-2合订.md', ['EP001', 'EP002']],
  ['审稿/EP1-2审稿意见.md', ['EP001', 'EP002']],
  ['剧本/3-2 归来.md', ['EP003']],
  ['剧本/3-30天之约.md', ['EP003']],
  ['剧本/2026-05-01.md', []],
  ['审稿/0305 二审.md', []],
  ['05-剧本.md', []],
])('the script %s is for %j', (path, ids) => {
  expect(episodesOfFile(path)).toEqual(ids);
});

test.each([
  ['结论：有条件通过', '有条件通过'],
  ['Rejected', '退回'],
  ['pass', '通过'],
  ['结论：不通过', '退回'],
  ['# 审稿结论与建议\n\n结论：通过', '通过'],
  ['审稿意见：退回，动机太弱', '退回'],
  ['女主拒绝了他的求婚，这一场很好。\n林晚通过了考核。', '未审'],
  ['# 审稿\n结论：通过\n- 林晚拒绝签字的一场太长', '通过'],
  ['林晚通过了考核。\n## 结论\n\n拒绝', '退回'],
  ['# 审稿\n\n**通过**\n\n沈知意拒绝签字的动机太弱。', '通过'],
  ['❌ 退回\n硬约束通过。', '退回'],
  ['结论：退回\n- 硬约束：通过', '退回'],
  ['通过，可以拆镜头。\n\n顾霆拒绝签字的一场太长。', '通过'],
  ['退回修改（28/50）\n硬约束：时长通过', '退回'],
  ['结论：修改后可通过', '有条件通过'],
  ['結論：退回\n\n## 複審\n\n結論：修改後可通過', '有条件通过'],
  ['**有条件通过**（41/50）\n顾霆拒绝签字的一场太长。', '有条件通过'],
  ['结论：没有通过', '退回'],
  ['结论：无条件通过', '通过'],
  ['结论：通过，上一稿的退回意见都改了', '通过'],
  ['拒绝\n\n动机太弱。\n\n## 二审（5 月 3 日）\n\n通过', '通过'],
  ['# 三审\n通过\n\n# 二审\n结论：有条件通过\n\n# 一审\n结论：退回', '通过'],
  ['| 轮次 | 结论 |\n|--|--|\n| 一审 | 退回 |\n| 第二次审稿 | 通过 |', '通过'],
  ['# ep03审稿\n\n结论：拒绝\n\n## 二审\n\n结论：通过', '通过'],
  ['# 3 审稿\n\n结论：拒绝\n\n## 第 2 次审稿\n\n结论：通过', '通过'],
  ['拒绝\n\n## 复审要求\n\n修改后即可通过。', '退回'],
  ['拒绝\n\n动机太弱。\n\n## 复审要求\n\n改完三条，全部通过才能拍。', '退回'],
  ['退回\n\n## 二审\n\n还没看完，全部通过才算。', '退回'],
  ['# EP001 审稿：有条件通过\n\n- 台词字数：不合格', '有条件通过'],
  ['**通过**\n\n- 台词字数：不通过', '通过'],
  ['节奏不错，女主拒绝他的那场最好，这一集可以通过。', '通过'],
  ['第三场重写，改完才能通过。', '有条件通过'],
  ['先前通过，本次 Rejected', '退回'],
  ['硬约束都通过。动机太弱，本集拒绝。', '退回'],
  ['- [ ] 通过\n- [x] 有条件通过\n- [ ] 拒绝', '有条件通过'],
  ['结论（通过 / 有条件通过 / 拒绝）：拒绝', '退回'],
  ['总体判断：改完第二场可以通过。', '有条件通过'],
  ['三处都好，通过。「拒绝」那句台词改成动作。', '通过'],
  ['', '未审'],
])('the review %j reads %s', (text, label) => {
  expect(reviewLabel(parseReviewVerdict(text))).toBe(label);
});

test.each([
  ['## EP01\n\n结论：通过\n\n## EP02\n\n结论：拒绝\n\n## EP03\n\n1. 第 1 集也有', '通过 退回 未审'],
  [
    '## EP01\n\n节奏好，第2集的问题没有了。\n\n通过\n\n## 总评\n\n有条件通过',
    '通过 有条件通过 有条件通过',
  ],
  ['整体通过，第2集退回重写。', '通过 退回 通过'],
  ['| 集 | 结论 |\n|---|---|\n| 1 | 通过 |\n| 2 | 退回 |\n\n其余还没看。', '通过 退回 未审'],
  ['# EP1-3 审稿\n\n结论：有条件通过\n\n## 第1集\n\n结论：退回', '退回 有条件通过 有条件通过'],
  ['1. 第一集，通过。\n2. 第二集，不能通过。\n3. 第三集，改完能通过。', '通过 退回 有条件通过'],
  ['通过：第1集、第2集\n退回：第3集', '通过 通过 退回'],
  ['整体通过，但第3集退回。', '通过 通过 退回'],
  ['第1集：退回\n第2集：通过\n\n# 二审\n\n第1集：通过', '通过 通过 未审'],
])('the review %j of three episodes judges each of them', (text, labels) => {
  const verdicts = ['EP001', 'EP002', 'EP003'].map((id) =>
    reviewVerdict(text, id, '审稿/EP1-3.md'),
  );
  expect(verdicts.map(reviewLabel).join(' ')).toBe(labels);
});

test('the first table is read up to its end, without empty rows', () => {
  const text =
    '集纲\r\n| 集 | 事件 |\r\n|---|:-:|\r\n| 1 | a\\|b |\r\n| | |\r\n| 2 |\r\n完\r\n| 3 | c |';
  expect(parseFirstMarkdownTable(text)).toEqual({
    headers: ['集', '事件'],
    rows: [['1', 'a|b'], ['2']],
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
  ['| 镜号 | 接 |\n|---|---|\n| **SH01** | |\n| S02 | SH01 |\n| 镜3 | |\n| 镜头 4 | |', 4],
  ['| 镜号 | 画面 |\n|---|---|\n| 镜头一 | 门开了 |\n| 镜头二 | 人进 |', 2],
  ['SH01 门开了，SH02、SH03 人进，sh04 不算', 3],
])('the shots of %j', (text, shots) => {
  expect(countShotRows(text)).toBe(shots);
});

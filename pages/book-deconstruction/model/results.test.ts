import { expect, test } from 'vitest';
import type { CleaningSummary } from '../../../shared/records/book';
import type { BookLedger, LedgerRun } from '../../../shared/records/bookLedger';
import type { AuditFinding, AuditReport } from '../../../shared/records/deconstructionAudit';
import type { RunEvent } from '../../../shared/records/runEvent';
import {
  buildArtifactTree,
  resolveFile,
  splitArtifactHeader,
  versionFolderLabel,
} from './artifacts';
import { groupAuditFindings } from './audit';
import { summarizeCleaning } from './cleaningTexts';
import { rangeListText } from './coverageTexts';
import { buildImportRecord } from './imports';
import { buildBookIssues } from './issueTexts';
import { buildReportView, runOutcome } from './outcomeTexts';
import type { ReferenceBook } from './records';
import { buildRunLogMarkdown } from './runLog';
import { buildSampleArtifacts, buildSampleRecord, buildSampleRunLog } from './sample';

const run = (change: object): LedgerRun =>
  ({
    runId: 'r',
    phase: 'completed',
    batches: { total: 10, completed: 10, passed: 10, failed: 0, partial: 0, blockedBatchIds: [] },
    ...change,
  }) as unknown as LedgerRun;
const batches = (completed: number, partial = 0) => ({ total: 10, completed, failed: 0, partial });

test.each([
  ['已完成', {}],
  ['已被中断', { interrupted: true, phase: 'failed' }],
  ['拆解失败', { phase: 'failed' }],
  ['已停止', { phase: 'cancelled' }],
  ['进行中', { phase: 'splitting' }],
  ['没有产出', { batches: batches(0) }],
  ['部分完成', { batches: batches(10, 2) }],
])('a run is told as %s', (label, change) => {
  expect(runOutcome(run(change)).label).toBe(label);
});

const files = (...paths: readonly string[]) => paths.map((path) => ({ path, title: path }));

test('a report lists the modules first, what the run noted after them, and loose files last', () => {
  const ledger = {
    source: { warnings: ['源'] },
    deconstruction: { runs: [run({ warnings: ['行'] })], coveredRanges: [], uncoveredRanges: [] },
  } as unknown as BookLedger;
  const paths = ['索引.md', '_log/运行日志.md', '世界观/总纲.md', '剧情库/索引.md'];
  const report = buildReportView(ledger, 'another', paths);
  expect(report?.artifactGroups.map(({ name }) => name)).toEqual([
    '剧情库',
    '世界观',
    '_log',
    '根目录',
  ]);
  expect(report?.warnings).toEqual(['源', '行']);
  expect(buildReportView(null, null, paths)).toBeNull();
});

test('what blocks a book comes before what is only to be known', () => {
  const failed = { fileName: '三.txt', analysisState: 'failed', analysisError: 'ENOSPC' };
  const book = { assets: [failed], confidence: 0.55 } as unknown as ReferenceBook;
  const found = buildBookIssues(book, {
    isForced: true,
    sourceWarnings: ['第2卷与第1卷章号重叠', '断号'],
    areAssetsDirty: true,
    duplicates: ['二.txt'],
  });
  expect(found.map(({ title }) => title)).toEqual([
    '1 个分卷没能分章：应用写不进参考书目录',
    '1 项源侧问题要先处理：分卷之间有重叠或重复上传',
    '已按强制拆解继续（分章可信度 55%）',
    '分卷或顺序与已落盘的章节索引不一致',
    '1 个文件和已上传的重复，没有重复计入章节',
  ]);
});

test('a fresh look at a source says what cleaning would take out', () => {
  const summary = { applied: false, removedLines: 12, trimmedLines: 3, mergedPageDuplicates: 0 };
  const rules = { removedByRule: { 'promo-line': 5, 'url-only': 7 }, droppedTocBlocks: 0 };
  const found = { ...summary, ...rules, droppedTocLines: 0, suspicionCount: 0, samples: [] };
  expect(summarizeCleaning(undefined, found as CleaningSummary)).toMatchObject({
    headline: '刚检测完：发现 15 处可清洗的噪声',
    breakdown: ['删整行 12 行（纯网址行 7 · 推广行 5）', '切行内尾巴 3 行'],
    needsAction: true,
  });
});

test('findings are told by module, errors first', () => {
  const finding = (file: string, severity: string, kind: string) =>
    ({ file, severity, kind, message: file }) as AuditFinding;
  const findings = [
    finding('爽点.md', 'warn', 'missing'),
    finding('/世界观\\总纲.md', 'error', 'missing'),
    finding('世界观/规则.md', 'warn', 'incomplete'),
    finding('_temp/batches/x.json', 'warn', 'missing'),
  ];
  const groups = groupAuditFindings({ checks: [{ findings }] } as unknown as AuditReport);
  expect(groups.map(({ name, isMissing }) => [name, isMissing])).toEqual([
    ['世界观', false],
    ['爽点', true],
    ['批次记录', true],
  ]);
});

test('more than four ranges are counted', () => {
  const ranges = [1, 31, 51, 71, 91].map((from) => ({ from, to: from === 51 ? 51 : from + 9 }));
  expect(rangeListText(ranges)).toBe('第 1–10 章、第 31–40 章、第 51 章、第 71–80 章 等 5 段');
});

test('files stand in their folders, each version under its chapters', () => {
  const tree = buildArtifactTree(
    files(
      'V2-ch031-060/索引.md',
      'V2-ch031-060/_log/a.md',
      'V2-ch031-060/剧情库/第10卷.md',
      'V2-ch031-060/剧情库/第2卷.md',
    ),
  );
  expect(tree).toMatchObject([
    {
      label: 'V2 · 第 31–60 章',
      children: [
        { name: '剧情库', children: [{ name: '第2卷.md' }, { name: '第10卷.md' }] },
        { name: '_log' },
        { name: '索引.md', path: 'V2-ch031-060/索引.md' },
      ],
    },
  ]);
  expect(versionFolderLabel('task-17-ab3-ch001-030')).toBe('第 1–30 章');
  expect(versionFolderLabel('V2-ch031-060-old')).toBeUndefined();
});

test.each([
  ['索引.md', 'V2-ch/索引.md'],
  ['_log/运行日志.md', 'V2-ch/_log/运行日志.md'],
  ['V1-ch/剧情库/索引.md', 'V1-ch/剧情库/索引.md'],
  ['没有.md', 'V2-ch/索引.md'],
])('%s is looked for in the chosen version first', (path, found) => {
  const all = files(
    'V1-ch/剧情库/索引.md',
    'V1-ch/索引.md',
    'V1-ch/_log/运行日志.md',
    'V2-ch/_log/运行日志.md',
    'V2-ch/索引.md',
  );
  expect(resolveFile(all, path, 'V2-ch')?.path).toBe(found);
});

test.each([
  ['---\nrange: 1-30\n一句话\n---\n正文', [['range', '1-30']], '正文'],
  [
    '# 题\n> 来源：第 1 章｜字数: 3000\n正文',
    [
      ['来源', '第 1 章'],
      ['字数', '3000'],
    ],
    '# 题\n正文',
  ],
  // Somebody in the story says it.
  ['> 林夏：我不走。\n> 沈青：那就一起。', [], '> 林夏：我不走。\n> 沈青：那就一起。'],
  ['> 第 1 卷｜来源：第 1 章', [], '> 第 1 卷｜来源：第 1 章'],
  ['---\n一句话\n---\n正文', [], '---\n一句话\n---\n正文'],
  [`${'\n'.repeat(8)}> 来源：第 1 章`, [], `${'\n'.repeat(8)}> 来源：第 1 章`],
])('what a file says of itself: %j', (text, pairs, body) => {
  expect(splitArtifactHeader(text)).toEqual({ pairs, body });
});

test('only what a deconstruction delivers can be taken over', () => {
  const record = { ...buildSampleRecord(), bookTitle: 'a/b:c.' };
  const take = (...paths: string[]) =>
    buildImportRecord(record, { id: 'p', name: '书' }, paths, 'i', '');
  expect(take('剧情库/第1卷-云城.md', '_temp/b.json', '索引.md', '索引.md')).toMatchObject({
    filePaths: ['剧情库/第1卷-云城.md', '索引.md'],
    folder: '拆书参考/a_b_c/i',
  });
  expect(() => take('_temp/b.json', '剧情库/../../x')).toThrow('至少选择一个拆书文件');
});

test('the sample is a whole deconstruction', () => {
  const record = buildSampleRecord();
  expect(record).toMatchObject({
    scope: { start: 1, end: 216 },
    totalBatches: 8,
    completedBatches: 8,
  });
  expect(buildSampleArtifacts(record)).toHaveLength(33);
  expect(buildSampleRunLog(record)).toContain(
    '- 批次 8（第 190–216 章）：已产出并写入本次版本目录',
  );
  expect(buildSampleRunLog(record, 1)).toContain('- 世界观：部分完成（已完成 1/8 批）');
});

test('a log tells each step, and leaves out what only a conversation shows', () => {
  const at = new Date(2026, 0, 1, 14, 3, 27).toISOString();
  const events = [
    { type: 'plan', at, steps: [] },
    { type: 'read', at, paths: ['a.md', 'b.md'] },
    { type: 'tool', at, name: 'exec' },
  ] satisfies RunEvent[];
  expect(buildRunLogMarkdown(events)).toBe(
    '## 14:03:27 · 读取文件\n\n- a.md\n- b.md\n\n## 14:03:27 · 工具：exec',
  );
  expect(buildRunLogMarkdown(events.slice(0, 1))).toBe('（暂无运行日志）');
});

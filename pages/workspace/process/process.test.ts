import { describe, expect, test } from 'vitest';
import type { ModelTraceItem, RunEvent } from '../../../shared/records/runEvent';
import { classifyShellCommand } from './shellCommand';
import { describeToolActivity } from './stepTexts';
import { summarizeList, summarizePaths, truncateToolText } from './summaries';
import { buildProcessTimeline, summarizeRunActivity } from './timeline';

test('long lists and texts are cut', () => {
  expect(summarizeList(['甲', '乙', '丙'])).toBe('甲、乙、丙');
  expect(summarizeList(['甲', '乙', '丙', '丁'])).toBe('甲、乙、丙 等 4 项');
  expect(summarizePaths(['D:\\work\\a.md', 'notes/b.md', '/home/x/c.md'])).toBe(
    'a.md、notes/b.md、c.md',
  );
  expect(truncateToolText('字'.repeat(4000))).toHaveLength(4000);
  expect(truncateToolText('字'.repeat(4001))).toBe(`${'字'.repeat(3999)}…`);
});

describe('a command of the agent', () => {
  test.each([
    ["bash -lc 'cat 正文/第九章.md'", '读取 正文/第九章.md'],
    ['/bin/bash -lc "cat a.md"', undefined],
    ['head -n 40 大纲.md', '读取 大纲.md'],
    ['mv 甲.md 乙.md 旧稿', '移动 甲.md、乙.md 到 旧稿'],
    ['rg 船资 正文', '搜索 正文 中的「船资」'],
    ['rg --files', '查找文件 '],
    ['ls', undefined],
    ['ls -la 正文', undefined],
    ['cat a.md | wc', undefined],
    ['cat a.md\nrm b.md', undefined],
    ['node a.js', undefined],
  ])('%s', (command, expected) => {
    const action = classifyShellCommand(command);
    expect(action && `${action.verb} ${action.target}`).toBe(expected);
  });
});

const call = (toolName: string, input: unknown, status: ModelTraceItem['status']) =>
  ({
    id: toolName,
    kind: 'tool-call',
    toolName,
    status,
    input: typeof input === 'string' ? input : JSON.stringify(input),
  }) as const;
const inWords = (title: string, text: string) =>
  ({ id: '1', kind: 'tool-result', title, text, status: 'success' }) as const;
const patch = (...kinds: string[]) => ({
  changes: kinds.map((kind, i) => ({ path: `/home/x/${i + 1}.md`, kind })),
});

describe('a step with a tool', () => {
  test.each([
    [call('exec', 'cat 伏笔表.md', 'success'), '已读取 伏笔表.md'],
    [call('exec', 'ls -la', 'success'), '运行了命令'],
    [call('exec', 'ls -la', 'error'), '执行命令失败'],
    [call('apply_patch', patch('add'), 'pending'), '正在写入 1.md'],
    [call('apply_patch', patch('update', 'update'), 'success'), '已修改 1.md、2.md'],
    [call('apply_patch', patch('add', 'delete'), 'success'), '已更新 1.md、2.md'],
    [call('web_search', { query: '旧时渡口 船资' }, 'success'), '搜索了资料 「旧时渡口 船资」'],
    [call('goal.round', '第 1 轮', 'success'), '核对目标进度完成'],
    [call('web_fetch', { url: 'https://a.cn/b' }, 'success'), '读取了网页 a.cn'],
    [call('mcp__inkloom__ask_user', '', 'success'), '已向你提问'],
    [call('inkloom-write-body', {}, 'success'), '写正文完成'],
    [call('unheard_of', {}, 'success'), '调用工具完成'],
    [inWords('写入文件', '正文/1.md\n正文/2.md'), '已写入文件 正文/1.md、正文/2.md'],
  ])('%o', (item, label) => {
    expect(describeToolActivity(item, true).label).toBe(label);
  });

  test('without a result is open while the run works, and interrupted after it', () => {
    const item = call('inkloom-write-body', {}, 'pending');
    expect(describeToolActivity(item, true)).toMatchObject({
      label: '正在写正文',
      status: 'running',
    });
    expect(describeToolActivity(item, false)).toMatchObject({
      label: '写正文已中断',
      status: 'interrupted',
    });
  });
});

const at = '2026-05-03T06:05:00.000Z';
const trace = (...items: ModelTraceItem[]): RunEvent => ({ type: 'model-trace', at, items });
const said = (text: string): ModelTraceItem => ({ id: text, kind: 'text', text });

describe('the timeline of a run', () => {
  const agent: RunEvent = { type: 'tool', at, name: 'Codex' };
  const thought = (id: string, reasoningSource?: string): ModelTraceItem => ({
    id,
    kind: 'thinking',
    text: '先别揭是谁',
    ...(reasoningSource && { reasoningSource }),
  });

  test('shows what is meant for the author, steps side by side in one entry', () => {
    const events: RunEvent[] = [
      agent,
      { type: 'warning', at, message: 'Under-development features enabled: x' },
      trace(thought('raw'), thought('shown', 'summary')),
      trace(call('exec', 'cat a.md', 'pending')),
      { type: 'tool', at, name: 'exec', outputSummary: '执行中' },
      trace(call('apply_patch', patch('add'), 'success')),
      trace(call('exec', 'cat a.md', 'success')),
      { type: 'error', at, message: 'Failed to save: No space left on device (os error 28)' },
    ];
    const timeline = buildProcessTimeline(events, true);
    expect(timeline.map(({ kind }) => kind)).toEqual(['reasoning', 'activities', 'notice']);
    expect(timeline[2]).toMatchObject({ text: expect.stringMatching(/^磁盘空间不足/) });
    expect(timeline[1]).toMatchObject({
      activities: [{ label: '已读取 a.md' }, { label: '已写入 1.md' }],
    });
    expect(summarizeRunActivity(events)).toEqual(['执行 1 条命令', '调用 1 次工具']);
  });

  test('tells of a helper that it is at work until it has answered', () => {
    const events: RunEvent[] = [
      agent,
      trace(call('quenda_subagent_run', { tasks: [] }, 'pending')),
      { type: 'tool', at, name: 'host-subagent', outputSummary: '已启动宿主托管隐藏子 Agent。' },
    ];
    expect(buildProcessTimeline(events, true)).toMatchObject([
      { activities: [{ label: '正在执行子任务' }] },
    ]);
  });

  test('holds the answer only until it stands below', () => {
    const events = [trace(said('先看伏笔表。'), said('改好了。'))];
    const texts = (isRunning: boolean, answer: string) =>
      buildProcessTimeline(events, isRunning, answer).map((entry) => 'text' in entry && entry.text);
    expect(texts(true, '改好')).toEqual(['先看伏笔表。', '改好了。']);
    expect(texts(true, '船上')).toEqual(['先看伏笔表。', '改好了。', '船上']);
    expect(texts(false, '改好了。\n')).toEqual(['先看伏笔表。']);
  });

  test('a question keeps its place through to its answer', () => {
    const ask: RunEvent = { type: 'ask-user', at, requestId: 'r', question: '谁？', options: [] };
    const status = (events: RunEvent[], isRunning: boolean) => {
      const [entry] = buildProcessTimeline(events, isRunning);
      return entry?.kind === 'ask' && entry.status;
    };
    expect([status([ask], true), status([ask], false)]).toEqual(['pending', 'cancelled']);
    expect(status([ask, { type: 'ask-user-timeout', at, requestId: 'r' }], false)).toBe('timeout');
  });
});

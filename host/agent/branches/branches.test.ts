import { describe, expect, test } from 'vitest';
import type { RunEvent } from '../../../shared/records/runEvent';
import {
  backgroundBranchTriggerReason,
  coerceBackgroundTask,
  extractStructuredBackgroundTasks,
  planBackgroundBranchTasks,
  subagentToolStatus,
} from './branchTask';
import { appendBackgroundBranchSummary, normalizeBackgroundMarkdown } from './branchTexts';

const fenced = (info: string, body: string) => `\`\`\`${info}\n${body}\n\`\`\``;
const noSkills = async () => [];

test('a job is taken as it is meant', () => {
  expect(
    coerceBackgroundTask({ task: ' 查 ', purpose: 'draft', title: '长'.repeat(60) }, 1),
  ).toEqual({
    title: '长'.repeat(48),
    instruction: '查',
    purpose: 'verification',
    reason: '主回复请求隐藏支线任务。',
  });
  expect(coerceBackgroundTask({ prompt: '查' }, 1)?.title).toBe('隐藏支线任务 2');
  expect(coerceBackgroundTask({ instruction: ' ', task: '查' }, 0)).toBeUndefined();
});

test('a reply loses the blocks that ask for something, and keeps one job', () => {
  const reply = [
    '写好了。',
    fenced('quenda-subagent-request', '[{"instruction":"一"},{"instruction":"二"}]'),
    fenced('quenda-background-task', '{"instruction":"三"}'),
    fenced('quenda-background-task', '{坏'),
  ].join('\n');
  const { tasks, visibleContent } = extractStructuredBackgroundTasks(reply);
  expect(tasks).toMatchObject([{ instruction: '一', resumeParent: true }]);
  expect(visibleContent).toBe(`写好了。\n\n\n${fenced('quenda-background-task', '{坏')}`);
});

test.each([
  ['找一个 sub-agent 看看', true],
  ['请做一次独立检验', true],
  ['need an independent  review', true],
  ['不要使用子agent，但做独立检验也行', false],
  ['请分别独立检查这三章', true],
  ['你别独立检查了', false],
  ['这次别用子 agent，也不用独立检查', false],
  ['不要再开任何子agent', false],
  ['这次不做独立检查', false],
  ['写第三章，子agent就不要开了', false],
  ['能不能独立检查一遍？', true],
  ['写完不要忘记独立检验', true],
  ['写一段：独立检查官带走了他', false],
  ['写第三章', false],
  ['写一段：系统给林夏发布一个支线任务', false],
])('%j asks for somebody else: %s', async (instruction, isAsking) => {
  const reason = await backgroundBranchTriggerReason({ instruction, skillNames: [] }, noSkills);
  expect(reason !== undefined).toBe(isAsking);
});

test('a skill may ask for somebody else', async () => {
  const readSkills = async () => [{ name: '审稿', text: '完成后必须独立审核。' }];
  const input = { instruction: '写第三章', skillNames: ['审稿'] };
  expect(await backgroundBranchTriggerReason(input, readSkills)).toContain('Skill /审稿');
});

const call = (toolName: string, status: 'success' | 'error'): RunEvent => ({
  type: 'model-trace',
  at: '',
  items: [{ id: '1', kind: 'tool-call', toolName, status }],
});

test.each([
  [[], 'none'],
  [[call('exec', 'success')], 'none'],
  [[call('sessions_spawn', 'success')], 'success'],
  [[call('subagents', 'error')], 'error'],
  [[call('quenda_subagent_run', 'success')], 'success'],
])('helpers that the agent has had: %j', (events, status) => {
  expect(subagentToolStatus(events)).toBe(status);
});

test('who was asked for a check and had none gets one from the workbench, once', async () => {
  const plan = (events: readonly RunEvent[], allowImplicitHostFallback = true) =>
    planBackgroundBranchTasks({
      input: { instruction: '写完做独立检验', skillNames: [] },
      mainContent: '好。',
      events,
      readSkills: noSkills,
      allowImplicitHostFallback,
    });
  expect((await plan([])).tasks).toMatchObject([{ title: '独立检验', resumeParent: true }]);
  expect((await plan([], false)).tasks).toEqual([]);
  expect((await plan([call('quenda_subagent_run', 'success')])).tasks).toEqual([]);
});

describe('what a side branch brings', () => {
  test('stands below the reply, with smaller headings', () => {
    expect(appendBackgroundBranchSummary('好。\n', [{ content: '# 漏洞\r\n##### 一' }])).toBe(
      '好。\n\n## 独立检验\n\n### 支线 1\n\n### 漏洞\n###### 一',
    );
    expect(appendBackgroundBranchSummary('好。\n', [])).toBe('好。\n');
  });

  test.each([
    [1000, 2400],
    [2000, 2000],
  ])('is cut at a line that ends at %i', (lineEnd, length) => {
    const text = `${'甲'.repeat(lineEnd)}\n${'乙'.repeat(4000)}`;
    expect(normalizeBackgroundMarkdown(text)).toHaveLength(length + 3);
  });
});

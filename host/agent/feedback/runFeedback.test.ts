import { mkdir } from 'node:fs/promises';
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { ConversationMessage } from '../../../shared/records/conversation';
import type { ProjectRecord } from '../../../shared/records/project';
import type { RunEvent } from '../../../shared/records/runEvent';
import { submitDesktopDiagnosticReport } from '../../auth/accountWork';
import { appendConversationMessage, createConversation } from '../../projects/conversations';
import { createProject } from '../../projects/newProject';
import { runDir } from '../../projects/runRecords';
import { buildReport, recentConversationMessages, runFeedbackHandlers } from './runFeedback';
import { createSanitizer } from './sanitize';

vi.mock('../../auth/accountWork', () => ({ submitDesktopDiagnosticReport: vi.fn() }));

test.each([
  ['Authorization: Bearer abc.def,后面', 'Authorization: Bearer [redacted],后面'],
  ['api_key=abc123; x', 'api_key=[redacted]; x'],
  ['用了 sk-abcdefghijklmnop1234', '用了 [redacted credential]'],
  ['打不开 /home/张三/小说/第一章.md', '打不开 [local path]'],
  ['打不开 /data/李四/雾渡/第一章.md 没有权限', '打不开 [local path] 没有权限'],
  ['在 C:\\Users\\王五\\a.md 里', '在 [local path]'],
])('%j leaves the machine as %j', (text, expected) => {
  expect(createSanitizer(['/data/李四/雾渡']).text(text)).toBe(expected);
});

const message = (role: 'user' | 'assistant', content: string, runId?: string) =>
  ({ type: 'message', id: content, role, createdAt: '', content, runId }) as ConversationMessage;
const failure = {
  runId: 'r',
  errorCode: 'run_failed',
  failureStage: 'runtime',
  failureReason: '坏了',
  feedbackStatus: 'available',
} as const;

test('the last three turns go along, and of what the agent did only its steps', () => {
  const messages = [1, 2, 3, 4].flatMap((turn) => [
    message('user', `问${turn}`),
    message('assistant', `答${turn}`, `r${turn}`),
  ]);
  expect(recentConversationMessages(messages, 'r4')[0]?.content).toBe('问2');
  expect(recentConversationMessages(messages, 'r2').map(({ content }) => content)).toEqual([
    '问1',
    '答1',
    '问2',
    '答2',
  ]);

  const at = '2026-01-01T00:00:00Z';
  const events: RunEvent[] = [
    { type: 'tool', at, name: 'exec', inputSummary: 'cat 第一章.md', outputSummary: '雾很大' },
    {
      type: 'tool',
      at,
      name: 'exec',
      inputSummary: 'cat 第一章.md',
      outputSummary: '{"stderr":"雾很大","exitCode":1}',
    },
    { type: 'tool', at, name: 'host-subagent.completed', outputSummary: '雾很大' },
    { type: 'warning', at, message: '验收脚本校验不通过：雾很大' },
    { type: 'read', at, paths: ['第一章.md'] },
    {
      type: 'model-trace',
      at,
      items: [
        { id: '1', kind: 'thinking', text: '雾很大' },
        { id: '2', kind: 'tool-call', toolName: 'exec', input: '雾很大', output: '雾很大' },
        { id: '3', kind: 'tool-result', status: 'error', output: '雾很大' },
      ],
    },
  ];
  const asked: ConversationMessage = {
    ...message('user', '写'),
    attachments: [{ kind: 'file', label: '第一章', path: '第一章.md' }],
  };
  const failed: ConversationMessage = { ...message('assistant', '失败了', 'r'), failure };
  const report = buildReport({ runId: 'r', conversationId: 'c' }, [asked, failed], events, []);
  expect(JSON.stringify(report)).not.toMatch(/雾很大|第一章/);
  expect(report.events).toHaveLength(5);
});

let project: ProjectRecord;
let conversationId: string;
beforeAll(async () => {
  project = await createProject({ name: '雾渡' });
  conversationId = (await createConversation(project.id, {})).id;
  await mkdir(runDir(project, 'r'), { recursive: true });
  await appendConversationMessage(project, conversationId, {
    ...message('assistant', '失败了', 'r'),
    failure,
  });
});
beforeEach(() => vi.mocked(submitDesktopDiagnosticReport).mockReset());

test('a run is told once, with the author’s note, and a failed sending can be tried again', async () => {
  const { prepareRunFeedback, submitRunFeedback } = runFeedbackHandlers;
  const draft = await prepareRunFeedback(project.id, conversationId, 'r');
  const draftId = draft.alreadySubmitted ? '' : draft.draftId;
  await expect(submitRunFeedback(draftId, '长'.repeat(4001))).rejects.toThrow(
    '不能超过 4000 个字符',
  );
  vi.mocked(submitDesktopDiagnosticReport).mockRejectedValueOnce(new Error('断网'));
  await expect(submitRunFeedback(draftId, ' ')).rejects.toThrow('断网');

  const receipt = { feedbackId: 'f', submittedAt: 'now', alreadySubmitted: false };
  vi.mocked(submitDesktopDiagnosticReport).mockResolvedValue(receipt);
  const sent = await Promise.all([
    submitRunFeedback(draftId, '总是这样'),
    submitRunFeedback(draftId),
  ]);
  expect(sent).toEqual([sent[0], sent[0]]);
  expect(submitDesktopDiagnosticReport).toHaveBeenCalledTimes(2);
  expect(vi.mocked(submitDesktopDiagnosticReport).mock.lastCall?.[0]).toContain('总是这样');
  expect(await prepareRunFeedback(project.id, conversationId, 'r')).toMatchObject({
    alreadySubmitted: true,
    feedbackId: 'f',
  });
  await expect(submitRunFeedback(draftId)).rejects.toThrow('诊断信息已过期');
});

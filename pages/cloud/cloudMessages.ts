import type { ConversationMessage } from '../../shared/records/conversation';
import type { ModelTraceItem, RunEvent } from '../../shared/records/runEvent';
import { STOPPED_BY_AUTHOR } from '../../shared/runFailure';
import { cloudId } from './cloudIds';
import {
  type CloudProjectSnapshot,
  type CloudRun,
  type CloudRunEvent,
  isTerminalCloudRunStatus,
} from './cloudRecords';

/** A message with what only the pages of a conversation show. */
export interface CloudMessage extends ConversationMessage {
  readonly expertName?: string;
  readonly presentationPhase?: 'processing' | 'completed' | 'failed';
  /** What the run has said so far, for whoever looks on from another window. */
  readonly pendingAnswerText?: string;
}

function traceItem({ sequence, ...event }: CloudRunEvent): ModelTraceItem | undefined {
  if (event.type !== 'progress') return undefined;
  const { action, text, status, intent, operation, targets = [], activityId } = event.payload;
  const id = `cloud-${sequence}`;
  if (action === 'reasoning' && text) return { id, kind: 'thinking', title: '思考', text };
  if (action !== 'activity') return undefined;
  return {
    id,
    kind: status === 'running' ? 'tool-call' : 'tool-result',
    title: intent || operation || '执行操作',
    text: targets.join('\n'),
    ...(activityId && { toolCallId: activityId }),
    status: status === 'failed' ? 'error' : status === 'done' ? 'success' : 'pending',
  };
}

function toRunEvent(event: CloudRunEvent, at: string): RunEvent | undefined {
  const item = traceItem(event);
  if (item) return { type: 'model-trace', at, items: [item] };
  if (event.type !== 'progress' || !event.payload.tool) return undefined;
  const { tool: name, status } = event.payload;
  return { type: 'tool', at, name, outputSummary: status || '执行中' };
}

/** What one run has done so far, as a run on this machine would tell it. */
export function cloudRunEvents(snapshot: CloudProjectSnapshot, run: CloudRun): readonly RunEvent[] {
  const { created_at: at, completed_at: endedAt } = run;
  const { pendingAsk: ask } = snapshot;
  const events: RunEvent[] = [];
  if (snapshot.eventsTruncated) {
    const message = '仅展示最近的执行记录，最终回复以云端保存结果为准。';
    events.push({ type: 'warning', at, message });
  }
  const done = snapshot.events.filter(({ run_id }) => run_id === run.id);
  events.push(...done.flatMap((event) => toRunEvent(event, at) ?? []));
  if (ask?.runId === run.id) {
    const { requestId, allowFreeform, questions } = ask;
    events.push({ type: 'ask-user', at, requestId, allowFreeform, questions });
  }
  if (run.status === 'cancelled') {
    const stopped = { message: '任务已停止', code: STOPPED_BY_AUTHOR };
    events.push({ type: 'warning', at: endedAt ?? at, ...stopped });
  }
  return events;
}

/** A later text of the same item takes the place of the earlier one. */
function spokenText({ events }: CloudProjectSnapshot, runId: string): string {
  const texts = new Map<string | number, string>();
  for (const event of events) {
    if (event.run_id !== runId || event.type !== 'message') continue;
    texts.set(event.payload.itemId || event.sequence, event.payload.text);
  }
  return [...texts.values()].join('\n\n');
}

export function cloudRunContent(snapshot: CloudProjectSnapshot, run: CloudRun): string {
  const { status, final_answer: answer, failure_message: failure } = run;
  const said = answer || spokenText(snapshot, run.id);
  // Whatever was said before, the author must read that it came to no good end.
  if (said) return status === 'failed' && failure ? `${said}\n\n${failure}` : said;
  if (failure) return failure;
  if (status === 'cancelled') return '任务已停止';
  return isTerminalCloudRunStatus(status) ? '任务已结束' : '正在云端执行…';
}

/** When the reply stood, as that of a run on this machine tells it. */
export const repliedAt = ({ created_at, completed_at }: CloudRun): string =>
  completed_at ?? created_at;

const phaseOf = ({ status }: CloudRun) => {
  if (!isTerminalCloudRunStatus(status)) return 'processing';
  return status === 'failed' ? 'failed' : 'completed';
};

const REFERENCES = '\n\n引用项目文件：\n';

/** What the author wrote, followed by the files that it names. */
export const withReferences = (text: string, paths: readonly string[]): string =>
  paths.length > 0 ? text + REFERENCES + paths.join('\n') : text;

/** The conversation that a snapshot holds: each run is a message and its reply. */
export const cloudConversationMessages = (
  snapshot: CloudProjectSnapshot,
  owner: string,
): readonly CloudMessage[] =>
  snapshot.runs.flatMap((run): CloudMessage[] => {
    const id = cloudId(owner, run.id);
    const common = { type: 'message' } as const;
    const pendingAnswerText = isTerminalCloudRunStatus(run.status)
      ? ''
      : spokenText(snapshot, run.id);
    return [
      {
        ...common,
        id: `${id}-user`,
        role: 'user',
        createdAt: run.created_at,
        content: run.prompt.split(REFERENCES)[0] ?? '',
      },
      {
        ...common,
        id,
        runId: id,
        role: 'assistant',
        createdAt: repliedAt(run),
        content: cloudRunContent(snapshot, run),
        ...(run.expert_name && { expertName: run.expert_name }),
        presentationPhase: phaseOf(run),
        ...(pendingAnswerText && { pendingAnswerText }),
        events: cloudRunEvents(snapshot, run),
      },
    ];
  });

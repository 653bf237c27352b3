import type { ConversationMessage } from '../../../shared/records/conversation';
import type { RunEvent } from '../../../shared/records/runEvent';

export type PresentationPhase = 'processing' | 'responding' | 'completed' | 'failed';

/** A message as the thread holds it, with what only the page knows of it. */
export interface ThreadMessage extends ConversationMessage {
  readonly presentationPhase?: PresentationPhase;
  /** The answer as far as it has streamed in, while the run still works. */
  readonly pendingAnswerText?: string;
}

/** The reply of a run in progress, until the finished one takes its place. */
export const PLACEHOLDER_ID = 'thinking';
export const PLACEHOLDER_TEXT = '正在思考...';

/** That of a run in the cloud has its own name from the beginning. */
export const isPlaceholder = ({ id, presentationPhase }: ThreadMessage): boolean =>
  id === PLACEHOLDER_ID || presentationPhase === 'processing';

/** The end of a reply that its author stopped in this window. */
export const stoppedMessageId = (runId: string): string => `cancelled-${runId}`;

/** A reply that has yet to come. */
export function placeholderOf(
  runId: string,
  events: readonly RunEvent[],
  expertName?: string,
): ThreadMessage {
  return {
    type: 'message',
    id: PLACEHOLDER_ID,
    role: 'assistant',
    createdAt: new Date().toISOString(),
    content: PLACEHOLDER_TEXT,
    runId,
    presentationPhase: 'processing',
    events,
    ...(expertName && { expertName }),
  };
}

export const welcomeMessage: ThreadMessage = {
  type: 'message',
  id: 'welcome',
  role: 'assistant',
  createdAt: new Date().toISOString(),
  content:
    '这是一个本地 AI 写作工作台。选择项目和对话后，直接输入任务；Skill 和文件引用会决定我读取哪些资料、生成什么产物。',
};

export function messagePhase(message: ThreadMessage): PresentationPhase | undefined {
  if (message.role !== 'assistant') return undefined;
  if (message.presentationPhase) return message.presentationPhase;
  if (message.failure) return 'failed';
  return isPlaceholder(message) ? 'processing' : 'completed';
}

/** Settled text no longer changes its place: it is being typed out, or stands. */
export function isMessageSettled(message: ThreadMessage): boolean {
  const phase = messagePhase(message);
  return phase !== undefined && phase !== 'processing';
}

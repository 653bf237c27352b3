import { STOPPED_BY_AUTHOR, unfinishedReplySection } from '../../../shared/runFailure';

export interface StoppedReply {
  readonly errorCode: 'run_stopped_by_guard' | typeof STOPPED_BY_AUTHOR;
  readonly reason: string;
  readonly content: string;
}

/** What stands in the conversation after a stop: by whom, and what the agent had said so far. */
export function buildAbortFailureContent(
  stopLossWarning: string | undefined,
  partialOutput: string,
  because = '用户已终止本次运行。',
): StoppedReply {
  const reason = stopLossWarning ?? because;
  return {
    errorCode: stopLossWarning ? 'run_stopped_by_guard' : STOPPED_BY_AUTHOR,
    reason,
    content: [
      stopLossWarning ? '# 已中止本次运行' : '# 已取消本次运行',
      '',
      `原因：${reason}`,
      ...unfinishedReplySection(partialOutput),
      '',
      '已产出的文件保留，未完成的步骤没有继续执行。',
    ].join('\n'),
  };
}

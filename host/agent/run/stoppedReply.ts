const MOST_OUTPUT = 200_000;
const CUT_NOTICE = '\n\n（以上内容已截断，只保留前 20 万字符）';

function cut(output: string): string {
  const text = output.trim();
  return text.length >= MOST_OUTPUT ? text.slice(0, MOST_OUTPUT) + CUT_NOTICE : text;
}

export interface StoppedReply {
  readonly errorCode: 'run_stopped_by_guard' | 'run_cancelled_by_user';
  readonly reason: string;
  readonly content: string;
}

/** What stands in the conversation after a stop: by whom, and what the agent had said so far. */
export function buildAbortFailureContent(
  stopLossWarning: string | undefined,
  partialOutput: string,
): StoppedReply {
  const reason = stopLossWarning ?? '用户已终止本次运行。';
  const output = cut(partialOutput);
  return {
    errorCode: stopLossWarning ? 'run_stopped_by_guard' : 'run_cancelled_by_user',
    reason,
    content: [
      stopLossWarning ? '# 已中止本次运行' : '# 已取消本次运行',
      '',
      `原因：${reason}`,
      ...(output ? ['', '## 本次已产出的内容（未完成）', '', output] : []),
      '',
      '已产出的文件保留，未完成的步骤没有继续执行。',
    ].join('\n'),
  };
}

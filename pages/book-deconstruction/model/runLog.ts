import type { RunEvent } from '../../../shared/records/runEvent';
import type { DeconstructionRecord } from './records';

const timeOfDay = new Intl.DateTimeFormat('zh-CN', {
  hour: '2-digit',
  minute: '2-digit',
  second: '2-digit',
  hourCycle: 'h23',
});

const items = (paths: readonly string[]) => paths.map((path) => `- ${path}`).join('\n');

/** Its kind and what it says; nothing for steps that only the thread of a conversation shows. */
function entryOf(event: RunEvent): readonly [kind: string, text: string | undefined] | undefined {
  switch (event.type) {
    case 'accepted':
      return ['已接受', event.summary];
    case 'read':
      return ['读取文件', items(event.paths)];
    case 'tool':
      return [`工具：${event.name}`, event.outputSummary];
    case 'generate':
      return ['生成', event.summary];
    case 'file-change':
      return ['文件变更', items(event.changes.map(({ path }) => path))];
    case 'warning':
      return ['警告', event.message];
    case 'error':
      return ['错误', event.message];
    case 'completed':
      return ['完成', event.summary];
    default:
      return undefined;
  }
}

export function buildRunLogMarkdown(events: readonly RunEvent[]): string {
  const blocks = events.flatMap((event) => {
    const entry = entryOf(event);
    if (!entry) return [];
    const [kind, text] = entry;
    const heading = `## ${timeOfDay.format(new Date(event.at))} · ${kind}`;
    return [text ? `${heading}\n\n${text}` : heading];
  });
  return blocks.join('\n\n') || '（暂无运行日志）';
}

export const fallbackRunLog = ({
  taskName,
  scope: { start, end },
  completedBatches,
  totalBatches,
  status,
}: DeconstructionRecord): string =>
  [
    '# 运行日志',
    '',
    '这次运行没有留下可读的日志记录。',
    '',
    `- 任务：${taskName}`,
    `- 覆盖范围：第 ${start}–${end} 章`,
    `- 批次：已完成 ${completedBatches}/${totalBatches} 批`,
    `- 状态：${status === 'stopped' ? '已停止' : '已完成'}`,
  ].join('\n');

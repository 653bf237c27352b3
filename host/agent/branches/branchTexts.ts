import type { BackgroundBranchTask } from './branchTask';

const READING = [
  '- 不要修改、创建或删除项目文件。',
  '- 不要依赖主助手的过程性判断；只基于用户原始任务、显式引用、主回复文本和支线任务说明进行审查。',
  '- 输出要简洁，优先列出实质问题；如果没有发现问题，明确说未发现阻塞问题。',
  '- 使用简体中文。',
];

const WRITING = [
  '- 按支线任务说明执行改动：可以读取本项目的文件，也可以创建、修改、删除任务说明覆盖的项目文件；改动范围不得超出任务说明覆盖的路径。',
  '- 不要依赖主助手的过程性判断；以用户原始任务、显式引用、主回复文本和支线任务说明为准。',
  '- 写文件后实际核验产物存在，并给出可复核的自检结果；不要只把内容贴在回报里。',
  '- 使用简体中文。',
];

/** All that a hidden run is told: it has not seen how the reply came about. */
export const buildBackgroundBranchInstruction = (
  parentInstruction: string,
  mainContent: string,
  { title, purpose, reason, instruction }: BackgroundBranchTask,
): string =>
  [
    '你是一个在隐藏支线会话中运行的独立子 Agent。',
    '',
    `支线任务：${title}`,
    `任务类型：${purpose}`,
    '约束：',
    ...(purpose === 'implementation' ? WRITING : READING),
    '',
    `触发原因：${reason}`,
    '',
    '支线任务说明：',
    instruction,
    '',
    '用户原始任务：',
    parentInstruction,
    '',
    '主会话回复：',
    mainContent,
  ].join('\n');

/** Blanks in a row become one, and a long text ends in an ellipsis. */
export function collapsedSummary(text: string, length = 1200): string {
  const collapsed = text.replace(/\s+/g, ' ').trim();
  return collapsed.length > length ? `${collapsed.slice(0, length - 1)}…` : collapsed;
}

/** A text that goes into another one: tidy, and cut at the end of a line where one is near. */
export function normalizeBackgroundMarkdown(content: string, maxLength = 2400): string {
  const tidy = content
    .replace(/\r\n?/g, '\n')
    .trim()
    .replace(/(?<![ \t])[ \t]+$/gm, '')
    .replace(/\n{4,}/g, '\n\n\n');
  if (tidy.length <= maxLength) return tidy;
  const cut = tidy.slice(0, maxLength);
  const lineEnd = cut.lastIndexOf('\n');
  const kept = lineEnd > maxLength * 0.65 ? cut.slice(0, lineEnd) : cut;
  return `${kept.trimEnd()}\n\n…`;
}

export const demoteMarkdownHeadings = (content: string, levels = 2): string =>
  content.replace(/^(#{1,6})(?=\s)/gm, (marks) => '#'.repeat(Math.min(6, marks.length + levels)));

/** The reply with what the side branches have found, below a heading of its own. */
export function appendBackgroundBranchSummary(
  content: string,
  results: readonly { readonly content: string }[],
): string {
  if (results.length === 0) return content;
  const parts = results.flatMap((result, index) => [
    `### 支线 ${index + 1}`,
    '',
    demoteMarkdownHeadings(normalizeBackgroundMarkdown(result.content)),
    '',
  ]);
  return [content.trimEnd(), '', '## 独立检验', '', ...parts].join('\n').trimEnd();
}

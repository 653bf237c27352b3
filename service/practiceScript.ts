import { twoDigits } from '../shared/numbers';
import type { ModelStep } from './testModel';

const SETTINGS = [
  ['INKLOOM_MODEL_URL', 'https://api.example.com/v1'],
  ['INKLOOM_MODEL_KEY', '密钥'],
  ['INKLOOM_MODEL_NAME', '模型名称'],
] as const;

/** One line for the terminal of this computer, which is also the author's. */
const START_LINE =
  process.platform === 'win32'
    ? `${SETTINGS.map(([name, value]) => `$env:${name}='${value}'; `).join('')}npm.cmd start`
    : `${SETTINGS.map(([name, value]) => `${name}='${value}' `).join('')}npm start`;

export const HOW_TO_CONNECT = `**现在没有连接语言模型**，刚才是练习模型按固定步骤做的演示，它不会真的写作。

要连接语言模型，请关闭工作台，设置下面三个环境变量，再重新启动：

- \`INKLOOM_MODEL_URL\`：任何兼容 chat completions 接口的地址，例如 \`https://api.example.com/v1\`
- \`INKLOOM_MODEL_KEY\`：访问密钥
- \`INKLOOM_MODEL_NAME\`：模型名称

设置和启动可以写在一行里${process.platform === 'win32' ? '（在 PowerShell 里）' : ''}：

\`\`\`sh
${START_LINE}
\`\`\``;

/** A name that no earlier practice has taken: the agent would write over a file of the same name. */
export function chapterPath(now: Date): string {
  const day = [now.getFullYear(), now.getMonth() + 1, now.getDate()].map(twoDigits).join('');
  const time = [now.getHours(), now.getMinutes(), now.getSeconds()].map(twoDigits).join('');
  return `正文/练习章节-${day}-${time}.md`;
}

export const chapterLines = (sentence: string): readonly string[] => [
  '# 练习章节',
  '',
  ...sentence.split('\n'),
  '',
  '（这一章由练习模型按固定步骤写成，可以放心删除。）',
];

function chapterPatch(sentence: string, now: Date): string {
  return [
    '*** Begin Patch',
    `*** Add File: ${chapterPath(now)}`,
    ...chapterLines(sentence).map((line) => `+${line}`),
    '*** End Patch',
    '',
  ].join('\n');
}

/** What the agent is told when it asks for the gist of a conversation that has become too long. */
export const PRACTICE_SUMMARY =
  '（练习模型不会总结对话。前面谈过的内容请看作品里的文件，或者再问作者。）';

/** How the workbench has a reference book taken apart: there is no work that a chapter could go into. */
const TAKES_BOOK_APART = /^根据拆书配置，/;

/** What an author sees who has no language model yet: one message that writes one short chapter. */
export function practiceSteps(sentence: string | null, canPatch: boolean): readonly ModelStep[] {
  if (!sentence || !canPatch || TAKES_BOOK_APART.test(sentence)) return [{ text: HOW_TO_CONNECT }];
  return [
    {
      text: '我先新建一个练习章节，把你这句话放进去。',
      tools: [{ name: 'apply_patch', arguments: { input: chapterPatch(sentence, new Date()) } }],
      delayMs: 15,
    },
    { text: `练习章节写好了，可以在下面查看改动，也可以撤销。\n\n${HOW_TO_CONNECT}`, delayMs: 5 },
  ];
}

import type { JsonRecord } from '../../shared/jsonValues';
import type { ModelScript } from '../chatCompletions';
import { type LanguageModel, streamLanguageModel } from '../languageModel';
import { chapterLines, chapterPath, HOW_TO_CONNECT } from '../practiceScript';
import { type ModelStep, streamStep } from '../testModel';

/** Goes on with a conversation; each answer may call for more. */
export type Think = (
  messages: readonly JsonRecord[],
  signal: AbortSignal,
) => AsyncIterable<JsonRecord>;

const tool = (name: string, description: string, properties: JsonRecord) => ({
  type: 'function',
  function: {
    name,
    description,
    parameters: { type: 'object', properties, required: Object.keys(properties) },
  },
});

const text = { type: 'string' };

const TOOLS = [
  tool(
    'read_file',
    '读取作品里的文件。要读几个时，path 里每行写一个，一次读完。back 通常是 0；作者要改回去时，1 是上一次写入之前的内容，2 是再往前一次的',
    { path: text, back: { type: 'integer' } },
  ),
  tool('write_file', '写入作品里的一个文件。原有内容会被替换，所以 content 必须是全文', {
    path: text,
    content: text,
  }),
  tool('read_page', '读取一个网页，例如作者提到的参考书', { url: text }),
  tool('ask_author', '只有作者能决定时，向作者提一个问题', {
    question: text,
    options: { type: 'array', items: text },
  }),
  tool('report_goal', '推进长期目标时，汇报完成了多少、一共多少、是否全部完成', {
    done: { type: 'number' },
    total: { type: 'number' },
    reached: { type: 'boolean' },
  }),
];

const practice = (prompt: string): readonly ModelStep[] => [
  {
    text: '我先新建一个练习章节，把你这句话放进去。',
    tools: [
      {
        name: 'write_file',
        arguments: {
          path: chapterPath(new Date()),
          content: `${chapterLines(prompt).join('\n')}\n`,
        },
      },
    ],
  },
  { text: `练习章节写好了。\n\n${HOW_TO_CONNECT}` },
];

/** Who writes: the author's own model, or one that follows a script. */
export function chooseAuthor(
  prompt: string,
  {
    model,
    scripts,
  }: { readonly model?: LanguageModel | undefined; readonly scripts: readonly ModelScript[] },
): Think {
  if (model) {
    // Of several calls in one answer only the first arrives: the others would be paid for twice.
    const usual = { tools: TOOLS, parallel_tool_calls: false, stream: true };
    return (messages, signal) => streamLanguageModel(model, { messages, ...usual }, signal);
  }
  const script = scripts.find(({ when }) => when && prompt.includes(when));
  const steps = [...(script?.steps ?? practice(prompt))];
  let last = '好了。';
  return (messages, signal) => {
    // Whoever asks on hears the last word again.
    const step = steps.shift() ?? { text: last };
    last = step.text || last;
    return streamStep(step, { messages }, signal);
  };
}

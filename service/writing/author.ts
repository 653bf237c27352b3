import { randomUUID } from 'node:crypto';
import { isRecord, type JsonRecord, listOf, parseJson, textOf } from '../../shared/jsonValues';
import type { ModelScript } from '../chatCompletions';
import { askLanguageModel, type LanguageModel } from '../languageModel';
import { chapterLines, chapterPath, HOW_TO_CONNECT } from '../practiceScript';
import type { ModelStep } from '../testModel';

/** What the model says next, and what it wants done before it goes on. */
export interface Thought {
  readonly text: string;
  readonly calls: readonly {
    readonly id: string;
    readonly name: string;
    readonly input: JsonRecord;
  }[];
}

/** Goes on with a conversation; each answer may call for more. */
export type Think = (messages: readonly JsonRecord[], signal: AbortSignal) => Promise<Thought>;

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
  tool('read_file', '读取作品里的一个文件', { path: text }),
  tool('write_file', '写入作品里的一个文件，原有内容会被替换', { path: text, content: text }),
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

function toThought(answer: JsonRecord): Thought {
  const [choice] = listOf(answer.choices);
  const message = isRecord(choice) && isRecord(choice.message) ? choice.message : {};
  const calls = listOf(message.tool_calls).filter(isRecord);
  return {
    text: textOf(message.content) ?? '',
    calls: calls.map(({ id, function: called }) => {
      const { name, arguments: input } = isRecord(called) ? called : {};
      const parsed = parseJson(String(input));
      return { id: String(id), name: String(name), input: isRecord(parsed) ? parsed : {} };
    }),
  };
}

/** The same as the model finds it in the conversation afterwards. */
export const toMessage = ({ text: content, calls }: Thought): JsonRecord => ({
  role: 'assistant',
  content,
  ...(calls.length > 0 && {
    tool_calls: calls.map(({ id, name, input }) => ({
      id,
      type: 'function',
      function: { name, arguments: JSON.stringify(input) },
    })),
  }),
});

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
    return async (messages, signal) =>
      toThought(await askLanguageModel(model, { messages, tools: TOOLS, stream: false }, signal));
  }
  const script = scripts.find(({ when }) => when && prompt.includes(when));
  const steps = [...(script?.steps ?? practice(prompt))];
  let last = '好了。';
  return async (_messages, signal) => {
    // Whoever asks on hears the last word again.
    const { text: said = '', tools = [], error, delayMs = 0 } = steps.shift() ?? { text: last };
    last = said || last;
    await new Promise((resolve) => {
      setTimeout(resolve, delayMs);
      signal.addEventListener('abort', resolve);
    });
    if (error) throw new Error(error);
    const calls = tools.map((called) => ({
      id: randomUUID(),
      name: called.name,
      input: called.arguments,
    }));
    return { text: said, calls };
  };
}

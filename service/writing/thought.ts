import { isRecord, type JsonRecord, listOf, parseJson, rawTextOf } from '../../shared/jsonValues';
import { withLinesEscaped } from '../../shared/linesInJson';

/** What the model says next, and what it wants done before it goes on. */
export interface Thought {
  readonly text: string;
  readonly calls: readonly {
    readonly id: string;
    readonly name: string;
    readonly input: JsonRecord;
  }[];
}

const CUT_OFF = '语言模型的回答没有说完就断了。回复「继续」可以接着写。';

/** Reads an answer to its end, and tells its text anew whenever there is more of it. */
export async function readThought(
  events: AsyncIterable<JsonRecord>,
  tell: (text: string) => void,
): Promise<Thought> {
  const calls: { id: string; name: string; input: string }[] = [];
  let text = '';
  let isWhole = false;
  for await (const { error, choices } of events) {
    if (isRecord(error)) throw new Error(rawTextOf(error.message));
    for (const { delta, finish_reason } of listOf(choices).filter(isRecord)) {
      const { content, tool_calls, was_thinking } = isRecord(delta) ? delta : {};
      text = (was_thinking ? '' : text) + rawTextOf(content);
      // Many models begin a call of a tool with an empty line: that is nothing said.
      const said = text.trim();
      if (content && said) tell(said);
      for (const { index, id, function: called } of listOf(tool_calls).filter(isRecord)) {
        const piece = isRecord(called) ? called : {};
        const call = calls[Number(index)] ?? { id: rawTextOf(id), name: '', input: '' };
        call.name += rawTextOf(piece.name);
        call.input += rawTextOf(piece.arguments);
        calls[Number(index)] = call;
      }
      isWhole ||= Boolean(finish_reason);
    }
  }
  if (!isWhole) throw new Error(CUT_OFF);
  return {
    text: text.trim(),
    calls: calls.map(({ input, ...call }) => {
      const parsed = parseJson(withLinesEscaped(input));
      return { ...call, input: isRecord(parsed) ? parsed : {} };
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

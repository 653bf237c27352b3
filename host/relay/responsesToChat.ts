import { isRecord, type JsonRecord, listOf, parseJson, rawTextOf } from '../../shared/jsonValues';
import { createRuleShortener } from './repeatedRules';
import { imagesToOmit, isImagePart, toChatImage } from './requestImages';
import { type ToolDefinition, toolDefinitions, wireNameOf } from './toolDefinitions';

interface ChatMessage {
  readonly role: string;
  content: unknown;
  tool_calls?: JsonRecord[];
  tool_call_id?: unknown;
  reasoning_content?: string;
}

/** What a tool takes whose input is free text: a chat model can only call functions. */
const FREE_TEXT_SCHEMA = {
  type: 'object',
  properties: { input: { type: 'string', description: '工具的完整原始输入' } },
  required: ['input'],
  additionalProperties: false,
};

/**
 * The program's own words forbid the JSON that a chat model has to use, and its grammar allows patches that
 * are refused: a chapter in such a patch is paid for twice.
 */
const PATCH_DESCRIPTION =
  'Edits files by a patch in this grammar. It may name each file only once. To rewrite a whole file use "*** Add File", which replaces what is there.';

/** A chat model learns nowhere else how free text has to look. */
function descriptionOf({ name, description, format }: ToolDefinition) {
  const grammar = isRecord(format) ? rawTextOf(format.definition) : '';
  if (!grammar) return description;
  return `${name === 'apply_patch' ? PATCH_DESCRIPTION : description}\n\n${grammar}`;
}

/** The workbench's tool server holds no resources: models would look there before they search the web. */
const isOfUse = ({ wireName }: ToolDefinition) => !/^(?:list|read)_mcp_resource/.test(wireName);

function toChatTool(tool: ToolDefinition) {
  if (tool.type !== 'function' && tool.type !== 'custom') throw new Error('不支持远程托管工具');
  return {
    type: 'function',
    function: {
      name: tool.wireName,
      description: descriptionOf(tool),
      parameters: tool.type === 'custom' ? FREE_TEXT_SCHEMA : tool.parameters,
    },
  };
}

/**
 * Arguments that a model has broken stay in the thread. Some services read those of every earlier
 * call, and would refuse the conversation for good.
 */
function soundArguments(args: unknown): string {
  const text = rawTextOf(args);
  if (isRecord(parseJson(text))) return text;
  return text.trim() ? JSON.stringify({ input: text }) : '{}';
}

const toChatCall = (item: JsonRecord) => ({
  id: item.call_id,
  type: 'function',
  function: {
    name: wireNameOf(item),
    arguments:
      item.type === 'custom_tool_call'
        ? JSON.stringify({ input: item.input })
        : soundArguments(item.arguments),
  },
});

const textOfParts = (parts: readonly unknown[]) =>
  parts.map((part) => (isRecord(part) ? (part.text ?? '') : '')).join('\n');

function reasoningOf(item: JsonRecord): string {
  const content = listOf(item.content);
  return textOfParts(content.length > 0 ? content : listOf(item.summary));
}

function toChatParts(
  content: readonly unknown[],
  omitted: ReadonlySet<JsonRecord>,
  shorten = (text: string) => text,
) {
  return content.map((part) => {
    if (isImagePart(part)) return toChatImage(part, omitted);
    const { type, text } = isRecord(part) ? part : {};
    if (type === 'input_text' || type === 'output_text') {
      return { type: 'text', text: shorten(rawTextOf(text)) };
    }
    throw new Error(`不支持的 Codex 内容类型：${type}`);
  });
}

/** What a tool answered, and the images in it: a chat model sees those only from a user. */
function splitOutput(output: unknown) {
  const images = listOf(output).filter(isImagePart);
  if (images.length === 0) {
    return { images, text: typeof output === 'string' ? output : JSON.stringify(output) };
  }
  const rest = listOf(output).filter((part) => !isImagePart(part));
  return { images, text: textOfParts(rest) || '图片见随后的消息。' };
}

const isMessage = ({ role, content }: JsonRecord) =>
  Boolean(role && content) && (typeof content === 'string' || Array.isArray(content));

function toChatMessages(input: readonly JsonRecord[]): ChatMessage[] {
  const omitted = imagesToOmit(input);
  const shorten = createRuleShortener();
  const messages: ChatMessage[] = [];
  let reasoning = '';
  let shownByTools: JsonRecord[] = [];

  const add = (message: ChatMessage) => {
    // The answers of tools have to stand together, right behind the calls.
    if (message.role !== 'tool' && shownByTools.length > 0) {
      messages.push({ role: 'user', content: toChatParts(shownByTools, omitted) });
      shownByTools = [];
    }
    messages.push(message);
  };
  const giveReasoning = (message: ChatMessage) => {
    if (reasoning) message.reasoning_content = reasoning;
    reasoning = '';
  };
  const callingMessage = (): ChatMessage => {
    const last = messages.at(-1);
    if (last?.role === 'assistant') return last;
    const message = { role: 'assistant', content: null };
    add(message);
    return message;
  };

  for (const item of input) {
    if (item.type === 'additional_tools') continue;
    if (item.type === 'reasoning') {
      reasoning += reasoningOf(item);
    } else if (item.type === 'function_call' || item.type === 'custom_tool_call') {
      const message = callingMessage();
      message.tool_calls = [...(message.tool_calls ?? []), toChatCall(item)];
      giveReasoning(message);
    } else if (item.type === 'function_call_output' || item.type === 'custom_tool_call_output') {
      const { text, images } = splitOutput(item.output);
      add({ role: 'tool', tool_call_id: item.call_id, content: text });
      shownByTools.push(...images);
    } else if (isMessage(item)) {
      const role = item.role === 'developer' ? 'system' : `${item.role}`;
      const content = Array.isArray(item.content)
        ? toChatParts(item.content, omitted, role === 'user' ? shorten : undefined)
        : item.content;
      const message = { role, content };
      if (role === 'assistant') giveReasoning(message);
      add(message);
    } else {
      throw new Error(`不支持的 Codex 输入类型：${item.type}`);
    }
  }
  if (shownByTools.length > 0) {
    messages.push({ role: 'user', content: toChatParts(shownByTools, omitted) });
  }
  return messages;
}

/** Says to a chat-completions service what the agent program says in the Responses format. */
export function responsesToChat(request: JsonRecord): JsonRecord {
  if (!Array.isArray(request.input) || request.stream !== true) {
    throw new Error('Codex 请求必须使用流式 Responses input');
  }
  const { instructions, reasoning } = request;
  const tools = toolDefinitions(request).filter(isOfUse).map(toChatTool);
  const effort = isRecord(reasoning) && reasoning.effort;
  return {
    model: request.model,
    messages: [
      ...(typeof instructions === 'string' && instructions
        ? [{ role: 'system', content: instructions }]
        : []),
      ...toChatMessages(request.input.map((item) => (isRecord(item) ? item : {}))),
    ],
    stream: true,
    stream_options: { include_usage: true },
    // The agent program runs the calls of one answer at the same time: the folder that one makes is
    // not there yet when the next writes into it.
    ...(tools.length > 0 && { tools, tool_choice: 'auto', parallel_tool_calls: false }),
    ...(effort ? { reasoning_effort: effort } : {}),
  };
}

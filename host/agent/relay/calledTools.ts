import { isRecord, type JsonRecord, parseJson, rawTextOf } from '../../../shared/jsonValues';
import type { ToolDefinition } from './toolDefinitions';

interface CalledTool {
  id: string;
  name: string;
  arguments: string;
}

/** What a tool that takes free text gets: the wrapped text, or all of it when nothing wraps it. */
function freeTextOf(args: string): string {
  const wrapped = parseJson(args);
  return isRecord(wrapped) && typeof wrapped.input === 'string' ? wrapped.input : args;
}

function toItem(call: CalledTool, tools: readonly ToolDefinition[]): JsonRecord {
  if (!call.id || !call.name) throw new Error('模型工具调用不完整');
  const tool = tools.find(({ wireName }) => wireName === call.name);
  if (!tool) throw new Error('模型请求了未注册的工具');
  const common = {
    call_id: call.id,
    name: tool.name,
    ...(tool.namespace && { namespace: tool.namespace }),
    status: 'completed',
  };
  if (tool.type === 'custom') {
    const input = freeTextOf(call.arguments);
    return { type: 'custom_tool_call', id: `ct_${call.id}`, ...common, input };
  }
  // The agent program drops empty arguments, and a tool refuses a call without any.
  const args = call.arguments.trim() ? call.arguments : '{}';
  return { type: 'function_call', id: `fc_${call.id}`, ...common, arguments: args };
}

/** Puts together the calls of an answer, which arrive in pieces. */
export function collectCalls(tools: readonly ToolDefinition[]) {
  const calls = new Map<unknown, CalledTool>();
  return {
    add: (part: JsonRecord, position: number): void => {
      const key = part.index ?? position;
      const call = calls.get(key) ?? { id: '', name: '', arguments: '' };
      const piece = isRecord(part.function) ? part.function : {};
      call.id = rawTextOf(part.id) || call.id;
      call.name += rawTextOf(piece.name);
      call.arguments += rawTextOf(piece.arguments);
      calls.set(key, call);
    },
    /** The whole calls in the agent program's form. */
    items: () => [...calls.values()].map((call) => toItem(call, tools)),
  };
}

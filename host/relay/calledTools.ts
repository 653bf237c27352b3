import { isRecord, type JsonRecord, parseJson, rawTextOf } from '../../shared/jsonValues';
import { withLinesEscaped } from '../../shared/linesInJson';
import { possibleName } from '../disk/possibleName';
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

/** A patch names its files in lines of their own; only a drive has a colon. */
const NAMED = /^([ \t]*\*\*\* [A-Za-z ]+: (?:[A-Za-z]:(?=[\\/]))?)(.+)/gm;
/** Such a file the agent program would write anew and then remove. */
const MOVED_TO_ITSELF =
  /^([ \t]*\*\*\* Update File: (?:\.[\\/])?(.+)\n)[ \t]*\*\*\* Move to: (?:\.[\\/])?\2\n/gm;
/** The same where a disk takes A.md and a.md for one file. */
const MOVED_IN_ANY_CASE = new RegExp(MOVED_TO_ITSELF, 'gim');

const forThisDisk = (patch: string): string =>
  patch
    .replace(process.platform === 'linux' ? MOVED_TO_ITSELF : MOVED_IN_ANY_CASE, '$1')
    .replace(NAMED, (_line, begin: string, path: string) => begin + possibleName(path));

/**
 * The shell of Chinese Windows takes a text without a mark of its encoding for GBK, and writes GBK. This setting
 * against it puts such a mark at the beginning of all that a command writes.
 */
const IN_UTF8 = "$PSDefaultParameterValues['*:Encoding']='utf8'; ";

/** A model that has to think of it forgets it, and pays for signs that nobody can read. */
function forThisShell(args: string): string {
  const call = process.platform === 'win32' ? parseJson(args) : undefined;
  if (!isRecord(call) || typeof call.cmd !== 'string') return args;
  // A patch the agent program carries out by itself, as long as nothing stands before it.
  const isComplete = /\$PSDefaultParameterValues|\bapply_?patch\b/.test(call.cmd);
  // Whoever asks for the newer shell gets this one where that is missing.
  if (isComplete || !/pwsh|powershell|^$/i.test(rawTextOf(call.shell))) return args;
  return JSON.stringify({ ...call, cmd: IN_UTF8 + call.cmd });
}

const plainName = (name: unknown) => `${name}`.replaceAll('-', '_');

/**
 * The tool that a model means. The rules of the prompt and of skills name tools without the namespace
 * that belongs to them, and models take that for the name to call.
 */
function toolMeantBy(name: string, tools: readonly ToolDefinition[]): ToolDefinition | undefined {
  const exact = tools.find(({ wireName }) => wireName === name);
  if (exact) return exact;
  const [tool, other] = tools.filter((known) =>
    [known.name, known.wireName].map(plainName).includes(plainName(name)),
  );
  return other ? undefined : tool;
}

function toItem(call: CalledTool, tools: readonly ToolDefinition[]): JsonRecord {
  if (!call.id || !call.name) throw new Error('模型工具调用不完整');
  const tool = toolMeantBy(call.name, tools);
  const given = withLinesEscaped(call.arguments);
  const common = {
    call_id: call.id,
    // A tool that nobody knows is refused by the agent program, and the model goes on.
    name: tool?.name ?? call.name,
    ...(tool?.namespace && { namespace: tool.namespace }),
    status: 'completed',
  };
  if (tool?.type === 'custom') {
    const input = forThisDisk(freeTextOf(given));
    return { type: 'custom_tool_call', id: `ct_${call.id}`, ...common, input };
  }
  // The agent program drops empty arguments, and a tool refuses a call without any.
  const args = given.trim() ? given : '{}';
  const meant = tool?.namespace ? args : forThisShell(args);
  return { type: 'function_call', id: `fc_${call.id}`, ...common, arguments: meant };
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
    /** How much has come so far. */
    length: (): number => [...calls.values()].reduce((sum, call) => sum + call.arguments.length, 0),
    /** The whole calls in the agent program's form. */
    items: () => [...calls.values()].map((call) => toItem(call, tools)),
  };
}

import { createHash } from 'node:crypto';
import { isRecord, type JsonRecord, parseJson } from '../../../shared/jsonValues';
import { messageOf } from '../../../shared/messageOf';

export interface BusinessTool {
  readonly name: string;
  readonly description: string;
  /** Guides the model. Its limits do not reach it, so each tool checks its own. */
  readonly inputSchema: JsonRecord;
  readonly annotations?: JsonRecord;
  /** Answers a text or anything that has a JSON form; the message of a failure reaches the agent. */
  call(args: JsonRecord): Promise<unknown>;
}

interface ToolResult {
  readonly isError?: true;
  readonly content: readonly { readonly type: 'text'; readonly text: string }[];
}

/** A call that was made. Its id never starts another one, not even when its result was too large. */
interface CallRecord {
  readonly fingerprint: string;
  running?: Promise<ToolResult>;
  result?: ToolResult;
}

const MAX_CALLS = 512;
const MAX_KEPT_BYTES = 64 * 1024 * 1024;

const toContent = (text: string): ToolResult => ({ content: [{ type: 'text', text }] });

async function runTool(tool: BusinessTool, args: JsonRecord): Promise<ToolResult> {
  try {
    const value = await tool.call(argumentsFor(tool, args));
    return toContent(typeof value === 'string' ? value : (JSON.stringify(value) ?? ''));
  } catch (reason) {
    return { isError: true, ...toContent(messageOf(reason) || '工具调用失败') };
  }
}

/** Many models write a list or a record into a text, where the tool would find nothing. */
function asMeant(value: unknown, field: unknown): unknown {
  if (typeof value !== 'string' || !isRecord(field)) return value;
  const meant = parseJson(value);
  const isMeant =
    (field.type === 'array' && Array.isArray(meant)) ||
    (field.type === 'object' && isRecord(meant));
  return isMeant ? meant : value;
}

function argumentsFor({ inputSchema }: BusinessTool, given: JsonRecord): JsonRecord {
  const fields = isRecord(inputSchema.properties) ? inputSchema.properties : {};
  const entries = Object.entries(given);
  return Object.fromEntries(entries.map(([name, value]) => [name, asMeant(value, fields[name])]));
}

/**
 * Takes the calls of one turn and runs each of them once, whatever the agent program repeats.
 * Answers nothing to what is no proper call.
 */
export function createCallDesk(tools: readonly BusinessTool[]) {
  const calls = new Map<string, CallRecord>();
  let keptBytes = 0;

  const begin = (tool: BusinessTool, args: JsonRecord, fingerprint: string): CallRecord => {
    const call: CallRecord = { fingerprint };
    call.running = runTool(tool, args).then((result) => {
      const size = Buffer.byteLength(JSON.stringify(result));
      if (keptBytes + size <= MAX_KEPT_BYTES) {
        keptBytes += size;
        call.result = result;
      }
      call.running = undefined;
      return result;
    });
    return call;
  };

  return async (id: unknown, params: unknown): Promise<ToolResult | undefined> => {
    if (!isRecord(params) || !isRecord(params.arguments)) return undefined;
    if (typeof id !== 'string' && typeof id !== 'number') return undefined;
    const tool = tools.find(({ name }) => name === params.name);
    if (!tool) return undefined;
    const key = `${typeof id}:${id}`;
    const fingerprint = createHash('sha256').update(JSON.stringify(params)).digest('hex');
    const known = calls.get(key);
    if (known) {
      return known.fingerprint === fingerprint ? (known.running ?? known.result) : undefined;
    }
    if (calls.size === MAX_CALLS) return undefined;
    const call = begin(tool, params.arguments, fingerprint);
    calls.set(key, call);
    return call.running;
  };
}

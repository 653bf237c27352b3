import {
  type ModelTraceItem,
  type RunEvent,
  type RunEventOf,
  traceItemsOf,
} from '../../../shared/records/runEvent';
import { normalizeRuntimeFailureReason } from '../../../shared/runFailure';
import { changedPathsOf } from '../../stores/fileChanges';
import { describeToolActivity, type ToolActivity } from './stepTexts';
import { isAskingTool, isShellTool, knownToolName } from './toolNames';

export type ProcessTimelineEntry =
  | {
      readonly kind: 'reasoning' | 'message' | 'notice';
      readonly id: string;
      readonly text: string;
    }
  | {
      readonly kind: 'activities';
      readonly id: string;
      readonly activities: readonly ToolActivity[];
    }
  | {
      readonly kind: 'ask';
      readonly id: string;
      readonly event: RunEventOf<'ask-user'>;
      readonly status: 'pending' | 'answered' | 'timeout' | 'cancelled';
      readonly outcome?: RunEventOf<'ask-user-answer' | 'ask-user-timeout'>;
    };

/** The name under which the outside agent itself stands among the tools. */
const AGENT = 'Codex';
const HELPERS_CALL = 'quenda_subagent_run';
const DEVELOPER_NOTICE = 'Under-development features enabled:';

const isTool = ({ kind }: ModelTraceItem) => kind === 'tool-call' || kind === 'tool-result';
const toolNameOf = (item: ModelTraceItem) => item.toolName ?? item.title;

/** Runs of older versions recorded their tools without a trace. */
const untracedTool = (event: RunEventOf<'tool'>, index: number): ModelTraceItem => ({
  id: `legacy-${index}`,
  kind: 'tool-call',
  toolName: event.name,
  status: event.outputSummary === '执行中' ? 'pending' : 'success',
  ...(event.inputSummary && { input: event.inputSummary }),
  ...(event.outputSummary && { output: event.outputSummary }),
});

/** Whether the call says it all. The notes on a helper would say "done" when it has only begun. */
const isToldByCall = (name: string, tracedTools: ReadonlySet<string | undefined>) =>
  tracedTools.has(name) || (name.startsWith('host-subagent') && tracedTools.has(HELPERS_CALL));

/** Collects the entries: one for each key, in the place where the key first came up. */
function collectEntries(events: readonly RunEvent[], isRunning: boolean) {
  const entries = new Map<string, ProcessTimelineEntry>();
  const isAgentRun = events.some((event) => event.type === 'tool' && event.name === AGENT);
  const tracedTools = new Set(traceItemsOf(events).filter(isTool).map(toolNameOf));
  const hasQuestions = events.some(({ type }) => type === 'ask-user');
  const addTool = (item: ModelTraceItem) => {
    // The question itself says that the agent asks.
    if (hasQuestions && isAskingTool(toolNameOf(item) ?? '')) return;
    const activity = describeToolActivity(item, isRunning);
    const id = `tool:${activity.id}`;
    entries.set(id, { kind: 'activities', id, activities: [activity] });
  };
  const addItem = (item: ModelTraceItem) => {
    if (isTool(item)) return addTool(item);
    const text = item.text?.trim();
    const isHidden = isAgentRun && item.kind === 'thinking' && item.reasoningSource !== 'summary';
    if (!text || isHidden) return;
    const kind = item.kind === 'thinking' ? 'reasoning' : 'message';
    const id = `${kind}:${item.id}`;
    entries.set(id, { kind, id, text });
  };
  events.forEach((event, index) => {
    switch (event.type) {
      case 'model-trace':
        event.items.forEach(addItem);
        break;
      case 'tool':
        if (event.name !== AGENT && !isToldByCall(event.name, tracedTools)) {
          addTool(untracedTool(event, index));
        }
        break;
      case 'ask-user': {
        const id = event.requestId;
        entries.set(id, { kind: 'ask', id, event, status: isRunning ? 'pending' : 'cancelled' });
        break;
      }
      case 'ask-user-answer':
      case 'ask-user-timeout': {
        const entry = entries.get(event.requestId);
        const status = event.type === 'ask-user-answer' ? 'answered' : 'timeout';
        if (entry?.kind === 'ask') entries.set(entry.id, { ...entry, status, outcome: event });
        break;
      }
      case 'warning':
      case 'error':
        if (!isAgentRun || !event.message.startsWith(DEVELOPER_NOTICE)) {
          const id = `notice:${index}`;
          // The agent program speaks English of its troubles, such as a full disk.
          const text = normalizeRuntimeFailureReason(event.message);
          entries.set(id, { kind: 'notice', id, text });
        }
        break;
    }
  });
  return [...entries.values()];
}

/** The answer stands below the process; while it is still coming it is the last thing said. */
function placeAnswer(
  entries: readonly ProcessTimelineEntry[],
  isRunning: boolean,
  answer: string,
): readonly ProcessTimelineEntry[] {
  if (!answer) return entries;
  const said = entries.findLastIndex(
    (entry) =>
      entry.kind === 'message' &&
      (entry.text === answer ||
        // The workbench may have added something below it.
        (isRunning ? entry.text.startsWith(answer) : answer.startsWith(`${entry.text}\n\n`))),
  );
  if (!isRunning) return entries.filter((_, index) => index !== said);
  return said >= 0 ? entries : [...entries, { kind: 'message', id: 'live-answer', text: answer }];
}

/** What the agent did, step by step, as the author reads it. */
export function buildProcessTimeline(
  events: readonly RunEvent[],
  isRunning: boolean,
  answer = '',
): ProcessTimelineEntry[] {
  const timeline: ProcessTimelineEntry[] = [];
  for (const entry of placeAnswer(collectEntries(events, isRunning), isRunning, answer.trim())) {
    const before = timeline.at(-1);
    if (entry.kind === 'activities' && before?.kind === 'activities') {
      const activities = [...before.activities, ...entry.activities];
      timeline[timeline.length - 1] = { ...before, activities };
    } else timeline.push(entry);
  }
  return timeline;
}

const countPaths = (paths: readonly string[]) => new Set(paths).size;

/** The run in figures; what it did not do is left out. */
export function summarizeRunActivity(events: readonly RunEvent[]): string[] {
  const edited = countPaths(changedPathsOf(events));
  const read = countPaths(events.flatMap((event) => (event.type === 'read' ? event.paths : [])));
  const calls = new Map(
    traceItemsOf(events)
      .filter(isTool)
      .map((item) => [item.toolCallId ?? item.id, knownToolName(toolNameOf(item) ?? '')]),
  );
  const commands = [...calls.values()].filter(isShellTool).length;
  const counts: readonly (readonly [number, string])[] = [
    [edited, `编辑 ${edited} 个文件`],
    [read, `读取 ${read} 个文件`],
    [commands, `执行 ${commands} 条命令`],
    [calls.size - commands, `调用 ${calls.size - commands} 次工具`],
  ];
  return counts.flatMap(([count, text]) => (count > 0 ? [text] : []));
}

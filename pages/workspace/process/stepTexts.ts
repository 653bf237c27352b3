import { isFilledText, isRecord, listOf, parseJson } from '../../../shared/jsonValues';
import type { ModelTraceItem } from '../../../shared/records/runEvent';
import { classifyShellCommand } from './shellCommand';
import { cutItem, summarizePaths, truncateToolText } from './summaries';
import { isAskingTool, isShellTool, knownToolName, toolLabel } from './toolNames';

export interface ToolActivity {
  readonly id: string;
  readonly label: string;
  readonly kind: 'command' | 'search' | 'file' | 'tool';
  readonly status: 'running' | 'done' | 'failed' | 'interrupted';
  readonly input?: string;
  readonly output?: string;
}

interface Action {
  readonly verb: string;
  readonly target: string;
  readonly kind: ToolActivity['kind'];
}

function statusOf({ status }: ModelTraceItem, isRunning: boolean): ToolActivity['status'] {
  if (status === 'error') return 'failed';
  if (status === 'success') return 'done';
  return isRunning ? 'running' : 'interrupted';
}

function kindOfTool(name: string): Action['kind'] {
  if (name.includes('search')) return 'search';
  return /patch|read|write_file|edit/.test(name) ? 'file' : 'tool';
}

function fieldsOf(input: string): Record<string, unknown> {
  const value = parseJson(input);
  return isRecord(value) ? value : {};
}

/** A file that is written whole may be new, or may take the place of what stood there. */
const CHANGE_VERBS: Readonly<Record<string, string>> = { add: '写入', delete: '删除' };

function changeAction(changes: readonly Record<string, unknown>[]): Action {
  const verbs = new Set(changes.map(({ kind }) => CHANGE_VERBS[String(kind)] ?? '修改'));
  const [verb = '更新'] = verbs;
  return {
    verb: verbs.size === 1 ? verb : '更新',
    target: summarizePaths(changes.map(({ path }) => String(path ?? ''))),
    kind: 'file',
  };
}

function fileAction(name: string, input: Record<string, unknown>): Action | undefined {
  const changes = listOf(input.changes).filter(isRecord);
  if (changes.length > 0) return changeAction(changes);
  const paths = [...listOf(input.paths), input.path].filter(isFilledText);
  if (paths.length === 0) return undefined;
  const byKind = { ...CHANGE_VERBS, update: '修改' }[String(input.changeKind)];
  const byName = /patch|write|edit/.test(name) ? '修改' : '读取';
  return { verb: byKind ?? byName, target: summarizePaths(paths), kind: 'file' };
}

function actionOf(name: string, input = ''): Action {
  if (isShellTool(name)) {
    return classifyShellCommand(input) ?? { verb: '执行命令', target: '', kind: 'command' };
  }
  const kind = kindOfTool(name);
  const verb = toolLabel(name) ?? (kind === 'search' ? '搜索资料' : '调用工具');
  const values = fieldsOf(input);
  if (name === 'web_search' && isFilledText(values.query)) {
    return { verb, target: `「${cutItem(values.query)}」`, kind };
  }
  if (name === 'web_fetch' && isFilledText(values.url)) {
    return { verb, target: URL.parse(values.url)?.hostname ?? '', kind };
  }
  return (kind === 'file' ? fileAction(name, values) : undefined) ?? { verb, target: '', kind };
}

/** Steps in the cloud come in words already: what is done, and to what. */
function saidAction({ toolName, title, text = '' }: ModelTraceItem): Action | undefined {
  if (toolName || !title || toolLabel(knownToolName(title))) return undefined;
  const targets = text.split('\n').filter(isFilledText);
  const kind = targets.length > 0 ? 'file' : 'tool';
  return { verb: title, target: summarizePaths(targets), kind };
}

const withTarget = (verb: string, target: string) => (target ? `${verb} ${target}` : verb);

function doneLabel(name: string, { verb, target, kind }: Action): string {
  if (kind === 'command') return '运行了命令';
  if (name === 'web_search') return withTarget('搜索了资料', target);
  if (name === 'web_fetch') return withTarget('读取了网页', target);
  if (isAskingTool(name)) return '已向你提问';
  return target || kind === 'file' ? `已${withTarget(verb, target)}` : `${verb}完成`;
}

function labelOf(name: string, action: Action, status: ToolActivity['status']): string {
  if (status === 'done') return doneLabel(name, action);
  const phrase = withTarget(action.verb, action.target);
  return { running: `正在${phrase}`, failed: `${phrase}失败`, interrupted: `${phrase}已中断` }[
    status
  ];
}

/** One step of the agent with a tool, in words that an author understands. */
export function describeToolActivity(item: ModelTraceItem, isRunning: boolean): ToolActivity {
  const name = knownToolName(item.toolName ?? item.title ?? '');
  const action = saidAction(item) ?? actionOf(name, item.input);
  const status = statusOf(item, isRunning);
  const input = item.input?.trim() && truncateToolText(item.input);
  const output = item.output?.trim() && truncateToolText(item.output);
  return {
    id: item.toolCallId ?? item.id,
    label: labelOf(name, action, status),
    kind: action.kind,
    status,
    ...(input && { input }),
    ...(output && { output }),
  };
}

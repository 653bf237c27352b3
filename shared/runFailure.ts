import { escapePattern } from './escapePattern';
import { parseJson } from './jsonValues';
import { messageOf } from './messageOf';
import type { FailureStage, RunFailureRecord } from './records/run';
import { type ModelTraceItem, type RunEvent, traceItemsOf } from './records/runEvent';

export interface RunFailureDescription {
  readonly errorCode: string;
  readonly reason: string;
  readonly stage: FailureStage;
  readonly toolName?: string;
  readonly traceSummary?: string;
}

/** What a stop by the author is called in records: no failure, though a run ends with it. */
export const STOPPED_BY_AUTHOR = 'run_cancelled_by_user';

export const wasStoppedByAuthor = (events: readonly RunEvent[] = []): boolean =>
  events.some((event) => event.type === 'warning' && event.code === STOPPED_BY_AUTHOR);

const LOCAL_PATH = '[local path]';

/** In this order: what one rule leaves, the next may look at again. */
const CLEANING: readonly (readonly [RegExp, string])[] = [
  // biome-ignore lint/suspicious/noControlCharactersInRegex: the escape character begins a terminal sequence.
  [/\u001b\[[\x30-\x3f]*[\x20-\x2f]*[\x40-\x7e]/g, ''],
  [/\bBearer\s+[^\s,;]+/gi, 'Bearer [redacted]'],
  [
    /(api[_-]?key|access[_-]?token|authorization|password|secret)("?\s*[:=]\s*)[^\s,;]+/gi,
    '$1$2[redacted]',
  ],
  [/\/(?:Users|home|tmp|var\/folders)\/[\w@.+~%/\- ]*/g, LOCAL_PATH],
  [/\b[A-Za-z]:\\.*/g, LOCAL_PATH],
  [/\s+/g, ' '],
];

/** Text of a failure as it may be shown and stored: one line without secrets and local paths. */
export function compactFailureText(value: unknown, maxLength = 800): string {
  const text = CLEANING.reduce(
    (cleaned, [pattern, mark]) => cleaned.replace(pattern, mark),
    messageOf(value),
  ).trim();
  return text.length > maxLength ? `${text.slice(0, maxLength - 1)}…` : text;
}

/**
 * Takes out the paths below folders that the caller knows. The general rule sees only the plain
 * letters of a path, and would leave the author's name in /Users/张三/小说.
 */
export function hideLocalRoots(value: unknown, roots: readonly string[]): string {
  const patterns = roots
    .filter((root) => root.length > 1)
    .sort((a, b) => b.length - a.length)
    .map(escapePattern);
  const text = messageOf(value);
  if (patterns.length === 0) return text;
  return text.replace(new RegExp(`(?:${patterns.join('|')})[^\\s"'\`]*`, 'g'), LOCAL_PATH);
}

/** Errors that cross the bridge gain these prefixes, sometimes more than once. */
export function stripIpcErrorPrefixes(text: string): string {
  let stripped = text.trim();
  for (let pass = 0; pass < 4; pass++) {
    const before = stripped;
    stripped = stripped
      .replace(/^Error:\s*/i, '')
      .replace(/^Error invoking remote method '[^']*':\s*/i, '');
    if (stripped === before) break;
  }
  return stripped;
}

const TELLING_KEYS = ['error', 'message', 'reason', 'detail', 'description'];
const MAX_DEPTH = 4;

export function errorTextFromJson(value: unknown, depth = 0): string {
  if (depth > MAX_DEPTH || value === null || value === undefined) return '';
  if (typeof value === 'string') return compactFailureText(value);
  if (typeof value !== 'object') return '';
  const candidates = Array.isArray(value)
    ? value
    : [
        ...TELLING_KEYS.filter((key) => key in value).map((key) => Reflect.get(value, key)),
        ...Object.values(value),
      ];
  for (const candidate of candidates) {
    const text = errorTextFromJson(candidate, depth + 1);
    if (text) return text;
  }
  return '';
}

export function meaningfulFailureText(value: unknown): string {
  const told =
    typeof value === 'string' ? stripIpcErrorPrefixes(errorTextFromJson(parseJson(value))) : '';
  return told || stripIpcErrorPrefixes(compactFailureText(value));
}

const STREAM_INTERRUPTED =
  /stream disconnected before completion|error decoding response body|incomplete response returned|incomplete_event_stream|model stream interrupted|模型流未完整结束|没有回答就断开了连接|ai_forward_failed(?!: no connection)/i;

/**
 * What an error says itself, without the documents that it names: those may be called 第402章 or 算力不足.
 */
export const withoutFileNames = (text: string): string =>
  text.replace(
    /[^\s：:「“"'][^：:「“"'\n]{0,255}\.(?:md|markdown|txt|json|csv|docx?)(?![\w.])/gi,
    '',
  );

/** Order decides: a cut stream, for example, often speaks of a network error as well. */
const FAILURE_CODES: readonly (readonly [RegExp, string])[] = [
  [STREAM_INTERRUPTED, 'MODEL_STREAM_INTERRUPTED'],
  [
    /unauthorized|authentication|鉴权|登录状态|invalid[\s\S]*(?:key|token)|\b401\b/i,
    'authentication_failed',
  ],
  [/timeout|timed out|etimedout|超时/i, 'runtime_timeout'],
  [/network|econnreset|enotfound|fetch failed|网络|ai_forward_failed/i, 'network_failed'],
  [/rate.?limit|too many|并发任务过多|\b429\b/i, 'rate_limited'],
  [/not found|不存在|unknown model|unsupported/i, 'not_found'],
];

const CODES_BY_STAGE: Readonly<Record<FailureStage, string>> = {
  tool_call: 'tool_call_failed',
  runtime: 'runtime_failed',
  unknown: 'run_failed',
};

export function classifyFailure(reason: string, stage: FailureStage): string {
  const words = withoutFileNames(reason);
  const code = FAILURE_CODES.find(([pattern]) => pattern.test(words))?.[1];
  if (code === 'runtime_timeout' && stage === 'tool_call') return 'tool_call_timeout';
  return code ?? CODES_BY_STAGE[stage];
}

const ADVICE: readonly (readonly [RegExp, string])[] = [
  [/ENOSPC|no space left/i, '磁盘空间不足，请清理后重试；已写入的文件会保留。'],
  [/ai_forward_failed/, '无法连接 AI 服务，请检查网络后重试；已写入的文件会保留。'],
  // Endpoints of the author's own say these in English. A Chinese reason speaks for itself, such as 「该令牌额度已用尽」.
  [
    /返回错误（(?:402）|4.*(?:quota|balance))/i,
    '语言模型的余额或额度已用完，请充值或换一个 API Key；已写入的文件会保留。',
  ],
  [
    /返回错误（401）(?!.*[\u4e00-\u9fff])/,
    '语言模型不接受这个 API Key，请检查后重新填写；已写入的文件会保留。',
  ],
  // For these two the agent program has English words of its own, whatever the service says.
  [
    /last status: 429|返回错误（429）(?!.*[\u4e00-\u9fff])/,
    '请求过于频繁，请稍后重试；已写入的文件会保留。',
  ],
  [
    /^spawn (?:\[local path\]|\S+ E[A-Z]+$)/,
    '写作程序无法启动。如果安全软件拦截了它，请允许它运行，或重新安装客户端。',
  ],
  // It breaks down by itself with 101. Windows has no signals: what breaks down there ends with a number of ten digits, and
  // what somebody ends with 1, without a complaint behind the line that it always writes.
  [
    /^Codex exited with (?:SIG|101:|\d{10}|1: Reading prompt from stdin\.*$)/,
    '写作程序意外中止，请重试；已写入的文件会保留。',
  ],
  [
    /cli transcript compaction failed|compaction timeout|compaction[\s\S]*timed out/i,
    '当前对话历史压缩超时。',
  ],
  [
    /最多上传\s*\d+\s*张图片|too_many_images/,
    '本对话累积的图片超过单次请求上限，请新建对话后继续；已写入项目的文件会保留。',
  ],
  [
    /request_too_large/,
    '这一轮读到的图片或文字太多，装不进一次请求。已写入的文件会保留，可直接回复「继续」接着做。',
  ],
  [
    /input_too_large|context_length_exceeded|context (?:window|length|size)|(?:prompt|input) is too long|input (?:length|token count)|model token limit/i,
    '要读的文字超过了模型一次能装下的长度。请把长文存成作品里的文件，让写作助手分段读；也可以新建对话，或换一个上下文更长的模型。已写入的文件会保留。',
  ],
  [
    STREAM_INTERRUPTED,
    '模型响应中途断开（上游网络中断），本轮没有跑完。已写入的文件会保留，可直接回复「继续」从当前文件状态接着写。',
  ],
  // What stands before a service answers in English for it, or with a page of HTML.
  [
    /experiencing high demand|^unexpected status 5(?!.*[\u4e00-\u9fff])/,
    'AI 服务暂时繁忙，请稍后重试；已写入的文件会保留。',
  ],
];

/** The agent program puts its own words around the answer of a service that refuses. */
const REFUSED_REQUEST = /^unexpected status \d[^:]*: (.+?)(?:, url: |$)/;

/** Failures that the author can act on are told as advice. */
export function normalizeRuntimeFailureReason(reason: string): string {
  const advice = ADVICE.find(([pattern]) => pattern.test(reason))?.[1];
  const answer = REFUSED_REQUEST.exec(reason)?.[1] ?? reason;
  return advice ?? (errorTextFromJson(parseJson(answer)) || answer);
}

/** What the agent program and the relay say of a connection that was really lost. */
const LOST_CONNECTION =
  /network|connection|transport|socket|decoding|closed|aborted|terminated|time(?:d )?out|\bE[A-Z]{4,}\b/i;

/**
 * The agent program takes every failure within a stream for a lost connection. Where the model's
 * service has said what really happened, for example that the credit is used up, that counts.
 */
const withoutStreamNotice = (reason: string) =>
  reason.replace(/^stream disconnected before completion: (.+)/i, (whole, told) =>
    /[\u4e00-\u9fff]/.test(told) || !LOST_CONNECTION.test(told) ? told : whole,
  );

const STAGE_LABELS: Readonly<Record<string, string>> = {
  workspace: '工作区',
  'runtime-plugins': '运行时插件',
  hooks: '钩子',
  'model-resolution': '模型解析',
  auth: '账号鉴权',
  'context-engine': '上下文引擎',
  'attempt-workspace': '工作区准备',
  'attempt-prompt': '提示词组装',
  'attempt-runtime-plan': '运行计划',
  'attempt-dispatch': '任务派发',
};

const toSeconds = (ms: number) => (ms / 1000).toFixed(1);

/** Tells from a start-up trace where the time went. */
export function summarizeEmbeddedRunTrace(value: string): string | undefined {
  const line = value.split('\n').find((text) => text.includes('[trace:embedded-run]')) ?? '';
  const total = /totalMs=(\d+)/.exec(line)?.[1];
  const stages = (/stages=(\S+)/.exec(line)?.[1] ?? '')
    .split(',')
    .map((piece) => /^([^:]+):(\d+)ms(?:@\d+ms)?$/.exec(piece))
    .flatMap((found) => (found ? [{ name: found[1] ?? '', ms: Number(found[2]) }] : []))
    .sort((a, b) => b.ms - a.ms);
  if (total === undefined || stages.length === 0) return undefined;
  const slow = stages
    .filter(({ ms }) => ms >= 1000)
    .slice(0, 2)
    .map(({ name, ms }) => `${STAGE_LABELS[name] ?? name}（${toSeconds(ms)}s）`);
  const detail = slow.length > 0 ? `；主要耗时在 ${slow.join('、')}` : '';
  return `运行启动共 ${toSeconds(Number(total))} 秒${detail}`;
}

type FailedTool = Pick<ModelTraceItem, 'toolName' | 'output' | 'text'>;

function lastFailedTool(events: readonly RunEvent[]): FailedTool | undefined {
  return traceItemsOf(events).findLast(
    ({ kind, status }) => kind === 'tool-result' && status === 'error',
  );
}

/** Finds out what ended a run. `localRoots` are folders whose paths nobody else should read. */
export function describeRunFailure({
  error,
  events = [],
  localRoots = [],
}: {
  readonly error?: unknown;
  readonly events?: readonly RunEvent[];
  readonly localRoots?: readonly string[];
}): RunFailureDescription {
  const tell = (value: unknown) => meaningfulFailureText(hideLocalRoots(value, localRoots));

  const tool = lastFailedTool(events);
  if (tool) {
    const toolName = compactFailureText(tool.toolName || 'unknown', 120);
    const reason =
      tell(tool.output || tool.text) || `工具 ${toolName} 返回失败，但没有提供具体原因。`;
    return {
      errorCode: classifyFailure(reason, 'tool_call'),
      reason,
      stage: 'tool_call',
      toolName,
    };
  }

  const errorEvent = events.findLast((event) => event.type === 'error');
  const sources = [error, errorEvent?.detail, errorEvent?.message];
  const reason = withoutStreamNotice(
    sources.map(tell).find(Boolean) ?? '对话执行失败，运行环境没有返回具体原因。',
  );
  const stage = errorEvent ? 'runtime' : 'unknown';
  const traceSummary = summarizeEmbeddedRunTrace(sources.map(messageOf).join('\n'));
  return {
    errorCode: classifyFailure(reason, stage),
    reason: normalizeRuntimeFailureReason(reason),
    stage,
    ...(traceSummary && { traceSummary }),
  };
}

export function conversationFailureFrom(
  runId: string,
  { errorCode, stage, reason, toolName, traceSummary }: RunFailureDescription,
): RunFailureRecord {
  return {
    runId,
    errorCode,
    failureStage: stage,
    failureReason: reason,
    ...(toolName && { failedToolName: toolName }),
    ...(traceSummary && { traceSummary }),
    feedbackStatus: 'available',
  };
}

const MAX_LISTED_FILES = 8;

export function listFiles(paths: readonly string[]): string {
  const unique = [...new Set(paths)];
  const rest = unique.length > MAX_LISTED_FILES ? ` 等 ${unique.length} 个文件` : '';
  return unique.slice(0, MAX_LISTED_FILES).join('、') + rest;
}

const MOST_REPLY = 200_000;
const CUT_NOTICE = '\n\n（以上内容已截断，只保留前 20 万字符）';

/** The lines that keep what the agent had said before its run came to a bad end. */
export function unfinishedReplySection(reply: string): readonly string[] {
  const text = reply.trim();
  if (!text) return [];
  const kept = text.length >= MOST_REPLY ? text.slice(0, MOST_REPLY) + CUT_NOTICE : text;
  return ['', '## 本次已产出的内容（未完成）', '', kept];
}

/** The reply that stands in the conversation when a run has failed. */
export function formatFailureContent({
  failureReason,
  failedToolName,
  traceSummary,
  writtenFiles = [],
  unfinishedReply = '',
}: Pick<RunFailureRecord, 'failureReason' | 'failedToolName' | 'traceSummary'> & {
  readonly writtenFiles?: readonly string[];
  readonly unfinishedReply?: string;
}): string {
  return [
    '# 对话执行失败',
    failureReason && `失败原因：${failureReason}`,
    failedToolName && `失败工具：${failedToolName}`,
    traceSummary && `耗时明细：${traceSummary}`,
    writtenFiles.length > 0 && `本轮已写入：${listFiles(writtenFiles)}`,
  ]
    .filter(Boolean)
    .concat(unfinishedReplySection(unfinishedReply))
    .join('\n');
}

import { type ModelTraceItem, type RunEvent, traceItemsOf } from '../../../shared/records/runEvent';
import type { AppConfig } from '../../../shared/records/shell';

export interface RunStopLossLimits {
  readonly toolCalls: number;
  readonly identicalToolCalls: number;
  readonly thinkingChars: number;
  readonly wallClockMs: number;
  readonly waitTotalMs: number;
}

interface Bounds {
  readonly key: string;
  readonly standard: number;
  readonly lowest: number;
  readonly highest: number;
}

const bounds = (key: string, standard: number, lowest: number, highest: number): Bounds => ({
  key: `run_stop_loss_${key}`,
  standard,
  lowest,
  highest,
});

const MINUTE = 60_000;

/** The service may move a limit between its bounds, never beyond them. */
const LIMITS: Readonly<Record<keyof RunStopLossLimits, Bounds>> = {
  toolCalls: bounds('tool_calls', 30, 1, 500),
  identicalToolCalls: bounds('identical_tool_calls', 3, 1, 20),
  thinkingChars: bounds('thinking_chars', 2_000_000, 1000, 5_000_000),
  wallClockMs: bounds('wall_clock_ms', 10 * MINUTE, MINUTE, 60 * MINUTE),
  waitTotalMs: bounds('wait_total_ms', 30 * MINUTE, MINUTE, 60 * MINUTE),
};

function resolveLimit({ key, standard, lowest, highest }: Bounds, values: AppConfig['values']) {
  const value = values[key];
  const wanted = value === undefined || value === null || value === '' ? standard : Number(value);
  if (!Number.isFinite(wanted)) return standard;
  return Math.min(highest, Math.max(lowest, Math.trunc(wanted)));
}

export function resolveRunStopLossLimits(values: AppConfig['values'] = {}): RunStopLossLimits {
  return {
    toolCalls: resolveLimit(LIMITS.toolCalls, values),
    identicalToolCalls: resolveLimit(LIMITS.identicalToolCalls, values),
    thinkingChars: resolveLimit(LIMITS.thinkingChars, values),
    wallClockMs: resolveLimit(LIMITS.wallClockMs, values),
    waitTotalMs: resolveLimit(LIMITS.waitTotalMs, values),
  };
}

export interface RunStopLossBreach {
  readonly rule: 'repeated-action' | 'tool-calls' | 'thinking-chars' | 'wait-total' | 'wall-clock';
  readonly actual: number;
  readonly limit: number;
}

/** What a run has used up of its limits, as far as its events do not tell. */
export interface SpentLimits {
  /** The first of its events that counts. */
  readonly from: number;
  /** How long the agent has worked in its current turn. */
  readonly workedMs: number;
  /** How long the run stood still because its author had a question to answer. */
  readonly waitedMs: number;
}

/**
 * A patch that fits is told without its text: three in a row to one chapter are three steps of the
 * work. One that was refused is told whole.
 */
const isFittingPatch = ({ toolName, isRefused }: ModelTraceItem) =>
  toolName === 'apply_patch' && !isRefused;

/** The steps of the agent. It tells of a call that writes down its plan in a way of its own. */
const stepsIn = (event: RunEvent): readonly ModelTraceItem[] =>
  event.type === 'plan'
    ? [{ id: '', kind: 'tool-call', toolName: 'update_plan', input: event.steps.join('\n') }]
    : traceItemsOf([event]);

/** A refused call can be mended: so many times more of them show that a model gets nowhere. */
const TRIES = 3;

/**
 * The first limit that a run has reached. Calls, thoughts and waits count over the whole run, the
 * clock over the agent's current turn.
 */
export function detectRunStopLoss(
  events: readonly RunEvent[],
  { workedMs, waitedMs }: Omit<SpentLimits, 'from'>,
  limits: RunStopLossLimits,
): RunStopLossBreach | undefined {
  const calls = new Set<string>();
  const done = new Set<string>();
  let refused = 0;
  let repeats = 0;
  let thinking = 0;
  let previous = '';
  for (const item of events.flatMap(stepsIn)) {
    if (item.kind === 'thinking') thinking += item.text?.length ?? 0;
    // The end of a call is recorded under the id of its start.
    if (item.kind !== 'tool-call' || calls.has(item.id)) continue;
    if (item.id) calls.add(item.id);
    const action = `${item.toolName} ${item.input}`;
    repeats = action === previous && !isFittingPatch(item) ? repeats + 1 : 1;
    previous = action;
    if (repeats >= limits.identicalToolCalls) {
      return { rule: 'repeated-action', actual: repeats, limit: limits.identicalToolCalls };
    }
    if (item.isRefused) {
      refused += 1;
      const limit = TRIES * limits.identicalToolCalls;
      if (refused >= limit) return { rule: 'repeated-action', actual: refused, limit };
    } else if (isFittingPatch(item) || !done.has(action)) {
      // Whoever does something new gets somewhere. To read the same file again is nothing new.
      refused = 0;
      done.add(action);
    }
    if (calls.size >= limits.toolCalls) {
      return { rule: 'tool-calls', actual: calls.size, limit: limits.toolCalls };
    }
  }
  const measured: readonly RunStopLossBreach[] = [
    { rule: 'thinking-chars', actual: thinking, limit: limits.thinkingChars },
    { rule: 'wait-total', actual: waitedMs, limit: limits.waitTotalMs },
    { rule: 'wall-clock', actual: workedMs, limit: limits.wallClockMs },
  ];
  return measured.find(({ actual, limit }) => actual >= limit);
}

/** Tells a stop by these limits from one by the author. */
export const RUN_STOP_LOSS_WARNING_PREFIX = '已按止损阈值中止本次运行：';

const minutes = (ms: number) => Math.round(ms / MINUTE);

export function describeRunStopLossBreach({ rule, actual, limit }: RunStopLossBreach): string {
  switch (rule) {
    case 'tool-calls':
      return `工具调用已达 ${actual} 次，超过上限 ${limit} 次`;
    case 'repeated-action':
      return `同一个动作连续重复 ${actual} 次，超过上限 ${limit} 次`;
    case 'thinking-chars':
      return `思考内容已达 ${actual} 字符，超过上限 ${limit} 字符`;
    case 'wall-clock':
      return `运行时长已达 ${minutes(actual)} 分钟，超过上限 ${minutes(limit)} 分钟`;
    case 'wait-total':
      return `等待用户作答已达 ${minutes(actual)} 分钟，超过上限 ${minutes(limit)} 分钟`;
  }
}

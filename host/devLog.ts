import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { parseAddress } from '../shared/addresses';
import type {
  DevLogEntry,
  DevLogInput,
  DevLogStatus,
  LatencyMarkInput,
} from '../shared/records/shell';
import { desktop } from './desktop/port';
import { appendJsonLine } from './disk/jsonFiles';

type Source = DevLogEntry['process'];

const MAX_TEXT = 4000;
const MAX_DEPTH = 6;
const MAX_ITEMS = 100;

let lastSequence = 0;
const marks = new Map<string, { readonly start: number; readonly previous: number }>();

const isOn = () => process.env.QUENDA_DEV_LOGS !== '0';

const todaysFile = () =>
  join(
    desktop.app.getPath('userData'),
    'logs',
    'dev-debug',
    `${new Date().toISOString().slice(0, 10)}.jsonl`,
  );

/** Cuts what a caller gives down to something that is always safe to store. */
export function limitData(value: unknown, depth = 0, seen = new Set<object>()): unknown {
  if (typeof value === 'string') {
    return value.length > MAX_TEXT ? `${value.slice(0, MAX_TEXT)}...(truncated)` : value;
  }
  if (['bigint', 'function', 'symbol'].includes(typeof value)) return String(value);
  if (value === null || typeof value !== 'object') return value;
  if (depth > MAX_DEPTH) return '[MaxDepth]';
  if (seen.has(value)) return '[Circular]';
  seen.add(value);
  if (Array.isArray(value)) {
    return value.slice(0, MAX_ITEMS).map((item) => limitData(item, depth + 1, seen));
  }
  return Object.fromEntries(
    Object.entries(value)
      .filter(([, item]) => item !== undefined)
      .map(([key, item]) => [key, limitData(item, depth + 1, seen)]),
  );
}

async function store(entry: DevLogEntry): Promise<DevLogEntry | undefined> {
  if (!isOn()) return undefined;
  await appendJsonLine(todaysFile(), entry);
  return entry;
}

const opening = (type: DevLogEntry['type'], level: DevLogEntry['level'], source: Source) => ({
  id: randomUUID(),
  type,
  at: new Date().toISOString(),
  level,
  process: source,
  pid: process.pid,
  sequence: ++lastSequence,
});

const ids = ({ projectId, conversationId, runId }: DevLogInput | LatencyMarkInput) => ({
  projectId,
  conversationId,
  runId,
});

export async function logDevEvent(
  input: DevLogInput,
  source: Source = 'main',
): Promise<DevLogEntry | undefined> {
  if (!input.scope?.trim() || !input.message?.trim()) return undefined;
  return store({
    ...opening('log', input.level ?? 'debug', source),
    scope: input.scope,
    message: input.message,
    ...ids(input),
    data: limitData(input.data),
  });
}

/** For the host's own entries: a log that cannot be written never stops the work it tells of. */
export function note(input: DevLogInput): void {
  logDevEvent(input).catch(() => {});
}

const toHundredths = (ms: number) => Math.round(ms * 100) / 100;

export async function markLatency(
  input: LatencyMarkInput,
  source: Source = 'main',
): Promise<DevLogEntry | undefined> {
  if (!input.phase?.trim()) return undefined;
  const key = input.runId ? `run:${input.runId}` : `${source}:${input.scope ?? 'app'}`;
  const now = performance.now();
  const before = marks.get(key);
  const start = before?.start ?? now;
  marks.set(key, { start, previous: now });
  return store({
    ...opening('latency', 'debug', source),
    scope: input.scope ?? 'agent-run',
    phase: input.phase,
    ...ids(input),
    sinceStartMs: toHundredths(now - start),
    sincePreviousMarkMs: before && toHundredths(now - before.previous),
    data: limitData(input.data),
  });
}

export function getDevLogStatus(): DevLogStatus {
  return isOn()
    ? { enabled: true, path: todaysFile() }
    : { enabled: false, reason: 'Disabled by QUENDA_DEV_LOGS=0.' };
}

/** An address as the log may hold it. */
export function originAndPath(address: string | undefined): string | undefined {
  if (address === undefined) return undefined;
  const url = parseAddress(address);
  if (!url) return '[invalid-url]';
  if (url.protocol === 'file:') return `file://${url.pathname}`;
  return url.origin === 'null' ? url.protocol : url.origin + url.pathname;
}

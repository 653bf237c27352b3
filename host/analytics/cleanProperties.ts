import { SENSITIVE_KEY_PATTERN } from '../../shared/analyticsSensitive';
import { isRecord, type JsonRecord } from '../../shared/jsonValues';

const MAX_DEPTH = 4;
const MAX_TEXT = 2000;
const MAX_ITEMS = 50;
const MAX_ENTRIES = 100;
const MAX_KEY = 100;
const MAX_PROPERTIES_BYTES = 16 * 1024;

function clean(value: unknown, depth: number): unknown {
  if (depth > MAX_DEPTH) return '[truncated]';
  if (value === null || ['number', 'boolean'].includes(typeof value)) return value;
  if (Array.isArray(value)) {
    return value.slice(0, MAX_ITEMS).map((item) => clean(item, depth + 1));
  }
  if (!isRecord(value)) return String(value).slice(0, MAX_TEXT);
  return Object.fromEntries(
    Object.entries(value)
      // What is dropped next still counts.
      .slice(0, MAX_ENTRIES)
      .filter(([key]) => !SENSITIVE_KEY_PATTERN.test(key))
      .map(([key, item]) => [key.slice(0, MAX_KEY), clean(item, depth + 1)]),
  );
}

/** What may be kept of an event's properties: nothing by a telling name, and of the rest not too much. */
export function cleanProperties(properties: unknown): JsonRecord {
  const cleaned = clean(properties, 0);
  if (!isRecord(cleaned)) return {};
  const size = Buffer.byteLength(JSON.stringify(cleaned));
  return size > MAX_PROPERTIES_BYTES ? { _truncated: true } : cleaned;
}

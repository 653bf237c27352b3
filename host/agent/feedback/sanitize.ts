import { isRecord } from '../../../shared/jsonValues';
import type { ModelTraceItem, RunEvent } from '../../../shared/records/runEvent';
import { hideLocalRoots } from '../../../shared/runFailure';

const MAX_STRING_LENGTH = 262_144;
const MAX_ENTRIES = 1000;
const MAX_DEPTH = 8;

const RULES: readonly (readonly [RegExp, string])[] = [
  [/\bBearer\s+[^\s,;]+/gi, 'Bearer [redacted]'],
  [
    /((?:api[_-]?key|access[_-]?token|authorization|password|secret)["']?\s*[:=]\s*)(?!Bearer \[redacted\])[^\s,;]+/gi,
    '$1[redacted]',
  ],
  [
    /\b(?:sk-[\w-]{16,}|gh[pousr]_\w{16,}|eyJ[\w-]{9,999}\.[\w-]{12,}\.[\w-]{12,})/g,
    '[redacted credential]',
  ],
  // Names of people stand in paths, and many are Chinese.
  [/\/(?:Users|home|tmp|var\/folders)\/[\p{L}\p{N}_@.+~%/ -]*/gu, '[local path]'],
  [/\b[a-z]:\\.*/gi, '[local path]'],
];

/** Turns what the workbench noted of a run into what may leave the machine. */
export function createSanitizer(localRoots: readonly string[]) {
  const text = (value: string): string => {
    const cleaned = RULES.reduce(
      (current, [pattern, mark]) => current.replace(pattern, mark),
      hideLocalRoots(value, localRoots),
    );
    return cleaned.length > MAX_STRING_LENGTH
      ? `${cleaned.slice(0, MAX_STRING_LENGTH - 1)}…`
      : cleaned;
  };

  const PRIVATE_KEY =
    /token|secret|password|cookie|authorization|api.?key|file.?path|previousContent|nextContent/i;

  const value = (given: unknown, depth = 0): unknown => {
    if (depth > MAX_DEPTH) return '[truncated]';
    if (typeof given === 'string') return text(given);
    if (typeof given === 'number' || typeof given === 'boolean' || given === null) return given;
    if (Array.isArray(given)) {
      return given.slice(0, MAX_ENTRIES).map((item) => value(item, depth + 1));
    }
    if (!isRecord(given)) return given === undefined ? '' : text(String(given));
    return Object.fromEntries(
      Object.entries(given)
        .slice(0, MAX_ENTRIES)
        .filter(([key]) => !PRIVATE_KEY.test(key))
        .map(([key, entry]) => [key, value(entry, depth + 1)]),
    );
  };

  const traceItem = (item: ModelTraceItem) => ({
    id: item.id,
    at: item.at,
    kind: item.kind,
    title: text(item.title ?? ''),
    toolName: item.toolName,
    toolCallId: item.toolCallId,
    status: item.status,
  });

  /**
   * The steps of the agent, never its thoughts, its answers or what it read and wrote. What came of a step stays here
   * too: a command prints the author's documents, a helper writes them, and the script of a goal quotes them.
   */
  const event = (given: RunEvent): readonly object[] => {
    const { type, at } = given;
    switch (given.type) {
      case 'error': {
        const { message, detail } = given;
        return [{ type, at, message: text(message), ...(detail && { detail: text(detail) }) }];
      }
      case 'warning':
        // Behind it stands what others have said, such as the script of a goal that has read a chapter.
        return [{ type, at, message: text(given.message.replace(/：.*/s, '')) }];
      case 'tool':
        return [{ type, at, name: given.name }];
      case 'model-trace': {
        const items = given.items
          .filter(({ kind }) => ['tool-call', 'tool-result', 'task', 'status'].includes(kind))
          .map(traceItem);
        return items.length > 0 ? [{ type, at, items }] : [];
      }
      default:
        return [];
    }
  };
  return { text, value, event };
}

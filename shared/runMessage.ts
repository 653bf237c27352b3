import { isRecord } from './jsonValues';
import type { RunMessageSnapshot } from './records/run';

type RunMessageSource = RunMessageSnapshot['messageSource'];

/** Counts code points, as the account service does. */
export const RUN_MESSAGE_MAX_CHARACTERS = 4000;

const SOURCES: readonly unknown[] = ['manual', 'auto-follow-up', 'subagent'];

export const isRunMessageSource = (value: unknown): value is RunMessageSource =>
  SOURCES.includes(value);

/** A character that no other program can be trusted with becomes the replacement character. */
const toSafeCharacter = (character: string) =>
  character === '\0' || /^[\ud800-\udfff]$/.test(character) ? '\ufffd' : character;

export function createRunMessageSnapshot(
  message: string | null | undefined,
  messageSource: RunMessageSource,
  parentRunId?: string,
  alreadyTruncated = false,
): RunMessageSnapshot {
  const kept: string[] = [];
  let isCut = false;
  for (const character of message ?? '') {
    if (kept.length === RUN_MESSAGE_MAX_CHARACTERS) {
      isCut = true;
      break;
    }
    kept.push(toSafeCharacter(character));
  }
  const text = kept.join('');
  return {
    userMessage: text.trim() ? text : null,
    userMessageTruncated: isCut || alreadyTruncated,
    messageSource,
    ...(parentRunId && { parentRunId }),
  };
}

/** Builds a snapshot anew from a value that came from outside. */
export function normalizeRunMessageSnapshot(value: unknown): RunMessageSnapshot | undefined {
  if (!isRecord(value)) return undefined;
  const { userMessage, userMessageTruncated, messageSource, parentRunId } = value;
  if (userMessage !== null && typeof userMessage !== 'string') return undefined;
  if (!isRunMessageSource(messageSource)) return undefined;
  return createRunMessageSnapshot(
    userMessage,
    messageSource,
    typeof parentRunId === 'string' ? parentRunId : undefined,
    userMessageTruncated === true,
  );
}

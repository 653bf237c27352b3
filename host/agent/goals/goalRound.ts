import { isRecord, type JsonRecord, parseJson } from '../../../shared/jsonValues';
import type { RunEvent } from '../../../shared/records/runEvent';
import { type FencedBlock, fencedBlocks, withoutBlocks } from '../fencedBlocks';
import type { AgentRun } from '../run/agentRun';

const ACTIONS = ['ask', 'spec', 'advance', 'respond', 'pause', 'confirm', 'agree'] as const;

/** What the agent says of its round, in a block that the author never sees. */
export interface GoalRoundBlock {
  readonly action: (typeof ACTIONS)[number] | 'none';
  readonly reason: string;
}

const GOAL_ROUND_INFO = 'inkloom-goal-round';
const INVALID: GoalRoundBlock = { action: 'none', reason: '' };

export const writeGoalRoundBlock = (block: GoalRoundBlock): string =>
  `\`\`\`${GOAL_ROUND_INFO}\n${JSON.stringify(block)}\n\`\`\``;

const MARK = '["\'“”‘’]?';
/** A model that is caught in a loop writes blank lines without end: each would be read with all behind it. */
const BLANKS = '\\s{0,20}';
const field = (name: string, value: string) =>
  `${MARK}${name}${MARK}${BLANKS}[:：]${BLANKS}${MARK}${value}${MARK}${BLANKS}`;
/** What stands in a block. Marks within the reason make no JSON, nor do single and Chinese ones around it. */
const FIELDS = `\\{?${BLANKS}${field('action', `(${ACTIONS.join('|')})`)}(?:[,，]${BLANKS}${field('reason', '([^{}]*?)')})?`;
const LOOSE = new RegExp(`^${FIELDS}\\}?$`, 'i');

function readFields(body: string): JsonRecord {
  const value = parseJson(body);
  if (isRecord(value)) return value;
  const [, action, reason] = LOOSE.exec(body.trim()) ?? [];
  return { action, reason };
}

function parseBlock(body: string): GoalRoundBlock {
  const { action: named, reason } = readFields(body);
  const action = ACTIONS.find((known) => known === String(named).trim().toLowerCase());
  return action ? { action, reason: typeof reason === 'string' ? reason : '' } : INVALID;
}

/** The same where the agent has called it JSON, or forgotten its fences. */
const UNNAMED = new RegExp(
  `(?:(?:\`{3}[^\`\\n]*\\n|${GOAL_ROUND_INFO})${BLANKS})?(?=\\{)(${FIELDS}\\})[\\s\`]*`,
  'i',
);

function findRoundBlock(reply: string): FencedBlock | undefined {
  const named = fencedBlocks(reply).find(({ info }) => info.includes(GOAL_ROUND_INFO));
  if (named) return named;
  const found = UNNAMED.exec(reply);
  if (!found) return undefined;
  const { 0: whole, 1: body = '', index: from } = found;
  return { info: '', body, from, to: from + whole.length };
}

/** A reply that goes on from an earlier one ends its round as that did, unless it says otherwise. */
export function keepGoalRoundBlock(reply: string, earlier: string): string {
  const block = findRoundBlock(earlier);
  if (!block || findRoundBlock(reply)) return reply;
  return `${reply}\n\n${earlier.slice(block.from, block.to)}`;
}

/** The block that ends a round, and the reply without it. */
export function takeGoalRoundBlock(reply: string): {
  readonly block: GoalRoundBlock;
  readonly content: string;
} {
  const found = findRoundBlock(reply);
  if (!found) return { block: INVALID, content: reply };
  return { block: parseBlock(found.body), content: withoutBlocks(reply, [found]) };
}

/** Whether the round at work is the host's, and what its author has sent meanwhile is to be heard before it. */
export const makesWay = async ({ events, isAwaited }: AgentRun): Promise<boolean> =>
  events.some((event) => event.type === 'tool' && event.name === 'goal.round') &&
  (await isAwaited?.()) === true;

/**
 * The same for a question card that its author was not there to answer: the agent has gone on with a
 * guess, and may build on it all night.
 */
export function takeUnansweredCard(events: readonly RunEvent[]): GoalRoundBlock | undefined {
  const card = events.findLast((event) => event.type === 'ask-user');
  const isOpen = events.some(
    (event) => event.type === 'ask-user-timeout' && event.requestId === card?.requestId,
  );
  if (!card || !isOpen) return undefined;
  const asked = card.questions?.map(({ question }) => question).join(' ') ?? '';
  return { action: 'confirm', reason: `提问没有等到你的回答：${asked}` };
}

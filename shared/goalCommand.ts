import { simplified } from './simplified';

/** Said beside a word that tells, these change nothing; a question mark or a 「不」 would. */
const BESIDE = '那|就|现在|请|[嗯吧啦了啊呀哦喔囉的\\s，,、。.！!～~…]';
const YES = '好|行|可以|没问题|同意|确认|ok';
const WORK = '写|做|跑|执行|推进';

/** Whether a message says one of the telling words, and nothing that is not to be expected beside it. */
const saysOnly = (telling: string, beside = BESIDE) => {
  const told = new RegExp(telling, 'i');
  const words = new RegExp(`${telling}|${beside}`, 'gi');
  return (message: string): boolean => {
    const said = simplified(message);
    return told.test(said) && said.replace(words, '') === '';
  };
};

const saysGoOn = saysOnly('继续|接着', `${YES}|${WORK}|${BESIDE}`);

/**
 * Whether an author only lets go on what was broken off: by the command for a goal, or by the answer that
 * the texts of failed runs advise.
 */
export const isGoOn = (instruction: string): boolean =>
  instruction.trim() === '/goal' || saysGoOn(instruction);

/**
 * Whether an author only agrees: that the work begins, or that it is done. Whoever says more the agent understands, and
 * a mere 「好」 at the end: it may answer what the agent has offered to change.
 */
export const agreesTo = {
  begin: saysOnly(`${YES}|开始|${WORK}`),
  end: saysOnly('完成|结束', `${YES}|${BESIDE}`),
};

/** Chinese has no blanks between words: the goal may follow the command at once. */
const COMMAND = /^\/goal(?![\w\-/.])[\s：:，,。.！!]*/;

/** What a message makes the goal of its conversation; empty for the bare command, nothing for other messages. */
export const goalOf = (instruction: string): string | undefined =>
  COMMAND.test(instruction) ? instruction.replace(COMMAND, '').trim() : undefined;

/** A message as a list can name it: the command says nothing of what the goal is. */
export const withoutGoalCommand = (instruction: string): string =>
  goalOf(instruction) || instruction;

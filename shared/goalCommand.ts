/**
 * The bare words with which an author lets go on what was broken off: the command for a goal, and the
 * answer that the texts of failed runs advise.
 */
export const isGoOn = (instruction: string): boolean =>
  /^(?:\/goal|(?:好的?|嗯|行|请|請)?[，,\s]*(?:[继繼][续續]|接着)(?:[写寫做跑]|推进)?[吧啊呀哦\s。.，,！!～~…]*)$/.test(
    instruction.trim(),
  );

/** Chinese has no blanks between words: the goal may follow the command at once. */
const COMMAND = /^\/goal(?![\w\-/.])[\s：:，,。.！!]*/;

/** What a message makes the goal of its conversation; empty for the bare command, nothing for other messages. */
export const goalOf = (instruction: string): string | undefined =>
  COMMAND.test(instruction) ? instruction.replace(COMMAND, '').trim() : undefined;

/** A message as a list can name it: the command says nothing of what the goal is. */
export const withoutGoalCommand = (instruction: string): string =>
  goalOf(instruction) || instruction;

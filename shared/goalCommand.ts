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

const yesTo = (act: string) =>
  new RegExp(
    `^(?:(?:好的?|嗯|行|可以|没问题|沒問題|同意|确认|確認)[了吧啊，,。.！!\\s]*)*(?:${act})?[了吧啊。.！!～~…\\s]*$`,
  );
const YES = {
  begin: yesTo('(?:那就|现在|現在)?(?:开始|開始)(?:执行|執行|写|寫|做|跑)?'),
  done: yesTo('完成|无误|無誤|结束|結束'),
};

/** The bare words that agree to what a goal asks: to begin with it, or that it is done. */
export const isYesTo = (question: keyof typeof YES, instruction: string): boolean =>
  instruction.trim() !== '' && YES[question].test(instruction.trim());

/** Said beside a word that tells, these change nothing; a question mark or a 「不」 would. */
const BESIDE = '那|就|很|现在|現在|请|請|都|目标|目標|[嗯吧啦了啊呀哦的\\s，,、。.！!～~…]';
const AGREEMENT = '好|行|可以|没问题|沒問題|同意|确认|確認|就这样|就這樣|ok';
/** Thanks, and that somebody goes to bed while the work is done, say nothing of the work. */
const COURTESY =
  /谢谢|謝謝|多谢|多謝|感谢|感謝|辛苦[你您]?|晚安|明早见|明早見|我?[先要就]?去?(睡觉?|睡覺|休息)[去了]*/g;
const WORK = '写|寫|做|跑|执行|執行|推进|推進';

/** Whether a message says one of the telling words, and nothing that is not to be expected beside it. */
const saysOnly = (telling: string, beside = '') => {
  const told = new RegExp(telling, 'i');
  const words = new RegExp([telling, beside, BESIDE].filter(Boolean).join('|'), 'gi');
  return (message: string): boolean => {
    const said = message.replace(COURTESY, '');
    return told.test(said) && said.replace(words, '') === '';
  };
};

const saysGoOn = saysOnly('继续|繼續|接着|接著', `${AGREEMENT}|${WORK}`);

/**
 * Whether an author only lets go on what was broken off: by the command for a goal, or by the answer that
 * the texts of failed runs advise.
 */
export const isGoOn = (instruction: string): boolean =>
  instruction.trim() === '/goal' || saysGoOn(instruction);

/** Whether an author lets go on what has stopped, and may say before that why it had: 「充好了，继续写」. */
export const endsInGoOn = (message: string): boolean =>
  isGoOn(message) || isGoOn(message.split(/[，,、。.！!；;\s]/).findLast(Boolean) ?? '');

/** Whether an author only agrees: that the work begins, or that it is done. Whoever adds a wish does not. */
export const agreesTo = {
  begin: saysOnly(`${AGREEMENT}|开始|開始|${WORK}`),
  end: saysOnly(`${AGREEMENT}|完成|结束|結束|无误|無誤`),
};

/** Chinese has no blanks between words: the goal may follow the command at once. */
const COMMAND = /^\/goal(?![\w\-/.])[\s：:，,。.！!]*/;

/** What a message makes the goal of its conversation; empty for the bare command, nothing for other messages. */
export const goalOf = (instruction: string): string | undefined =>
  COMMAND.test(instruction) ? instruction.replace(COMMAND, '').trim() : undefined;

/** A message as a list can name it: the command says nothing of what the goal is. */
export const withoutGoalCommand = (instruction: string): string =>
  goalOf(instruction) || instruction;

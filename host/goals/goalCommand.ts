/** The reply to a message that asks for goal mode, which this version does not have. */
export const answerGoalCommand = (instruction: string): string | undefined =>
  /^\/goal(?!\S)/.test(instruction.trim())
    ? '当前版本还没有目标模式。去掉开头的 `/goal` 再发一次，就会按普通消息处理。'
    : undefined;

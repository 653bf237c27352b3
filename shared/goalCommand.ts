/**
 * The bare words with which an author lets go on what was broken off: the command for a goal, and the
 * answer that the texts of failed runs advise.
 */
export const isGoOn = (instruction: string): boolean =>
  /^(?:\/goal|继续[。.！!]?)$/.test(instruction.trim());

/** A message as a list can name it: the command says nothing of what the goal is. */
export const withoutGoalCommand = (instruction: string): string =>
  instruction.replace(/^\/goal\s+/, '');

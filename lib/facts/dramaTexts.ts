/** Words of a script: a character that takes two units counts twice here. */
export const countTextWords = (text: string): number => text.replace(/\s/g, '').length;

/** The events of a storyline, written as a list or as "事件 1：". */
export const countStorylineEvents = (text: string): number =>
  Math.max(
    text.split('\n').filter((line) => /^\s*[-*]\s+\S/.test(line)).length,
    text.match(/事件\s*\d+\s*[:：]/g)?.length ?? 0,
  );

const NO_DIALOGUE = /^(?:[△▲]|#|\||字幕)/;

/** What people say in a script: the texts behind the names of its speakers. */
export function estimateDialogueChars(text: string): number {
  return text
    .split(/\r?\n/)
    .map((line) => line.trim())
    .filter((line) => line !== '' && !NO_DIALOGUE.test(line))
    .reduce((sum, line) => {
      const colon = line.search(/[:：]/);
      return colon < 0 ? sum : sum + countTextWords(line.slice(colon + 1));
    }, 0);
}

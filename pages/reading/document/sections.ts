const SECTION_LENGTH = 8000;
const FENCE = /^\s*```/;
/** What these name may stand anywhere in the document. */
const HAS_DEFINITIONS = /^ {0,3}\[[^\]]{1,999}\]:/m;

/**
 * Cuts a long text between two of its blocks, so that its beginning stands on the screen before the
 * rest has been read.
 */
export function readingSections(text: string): readonly string[] {
  if (text.length <= SECTION_LENGTH || HAS_DEFINITIONS.test(text)) return [text];
  const sections: string[] = [];
  let lines: string[] = [];
  let length = 0;
  let isCode = false;
  let isBlockOpen = false;
  for (const line of text.split('\n')) {
    const isBlank = line.trim() === '';
    // An indented line may belong to a list, and lists keep together.
    const isNewBlock = !isBlockOpen && !isCode && /^[^\s\-*+>|\d]/.test(line);
    if (isNewBlock && length > SECTION_LENGTH) {
      // The blank lines above a block tell whether a scene begins with it.
      const end = lines.findLastIndex((above) => above.trim() !== '') + 1;
      sections.push(lines.slice(0, end).join('\n'));
      [lines, length] = [lines.slice(end), 0];
    }
    if (FENCE.test(line)) isCode = !isCode;
    isBlockOpen = !isBlank;
    lines.push(line);
    length += line.length + 1;
  }
  return [...sections, lines.join('\n')];
}

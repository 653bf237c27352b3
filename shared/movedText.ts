/** Shorter lines, such as an answer or a sign between two scenes, stand in many texts. */
const TELLING_LENGTH = 10;

/** The lines by which a text is known again in another file, whatever was changed around them. */
export function tellingLines(text = ''): ReadonlySet<string> {
  const lines = text.split('\n').map((line) => line.trim());
  return new Set(lines.filter((line) => line.length >= TELLING_LENGTH));
}

/** Whether one text has become the other: a chapter that gets another number also gets another title. */
export function isMostlyIn(text: string, other: string): boolean {
  const [lines, there] = [tellingLines(text), tellingLines(other)];
  if (lines.size === 0) return text.trim() !== '' && other.includes(text.trim());
  return [...lines].filter((line) => there.has(line)).length * 2 > lines.size;
}

/** The lines of a text as they are compared: indented, or ended as on Windows, one still says the same. */
export const trimmedLines = (text: string): string[] => text.split('\n').map((line) => line.trim());

/** Shorter lines, such as an answer or a sign between two scenes, stand in many texts. */
export const TELLING_LENGTH = 10;

/** The lines by which a text is known again in another file, whatever was changed around them. */
export function tellingLines(text = ''): ReadonlySet<string> {
  return new Set(trimmedLines(text).filter((line) => line.length >= TELLING_LENGTH));
}

/** What a text says between its marks. Shorter pieces, such as a nod, stand in many texts. */
const piecesOf = (text: string): readonly string[] =>
  text
    .split(/[\n，。！？；：、…—「」『』“”,.!?;:"]+/)
    .map((piece) => piece.trim())
    .filter((piece) => piece.length >= 4);

const lengthOf = (pieces: readonly string[]) => pieces.join('').length;

/**
 * Whether one text has become the other: a chapter that gets another number also gets another title, and where
 * somebody is called otherwise, hardly a line stays as it was.
 */
export function isMostlyIn(text = '', other = ''): boolean {
  const [pieces, there] = [piecesOf(text), new Set(piecesOf(other))];
  if (pieces.length === 0) return text.trim() !== '' && other.includes(text.trim());
  return lengthOf(pieces.filter((piece) => there.has(piece))) * 2 > lengthOf(pieces);
}

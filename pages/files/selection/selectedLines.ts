/** Counted from 1, both ends included. */
export interface LineRange {
  readonly startLine: number;
  readonly endLine: number;
}

/** Where a passage stands in a text, each time that it does. */
export function occurrences(text: string, wanted: string): number[] {
  const found: number[] = [];
  for (let at = text.indexOf(wanted); at >= 0; at = text.indexOf(wanted, at + wanted.length)) {
    found.push(at);
  }
  return found;
}

const lineAt = (text: string, offset: number): number => text.slice(0, offset).split('\n').length;

/**
 * The lines of a passage in the text. Where it occurs several times, the one nearest to `hint` is
 * meant; text that was selected without its marks may not be found.
 */
export function locateSelectionLines(
  text: string,
  selection: string,
  hint: number,
): LineRange | undefined {
  const trimmed = selection.trim();
  if (!trimmed) return undefined;
  const whole = occurrences(text, selection);
  const found = whole.length > 0 ? whole : occurrences(text, trimmed);
  const [first, ...others] = found;
  if (first === undefined) return undefined;
  const start = others.reduce(
    (nearest, at) => (Math.abs(at - hint) < Math.abs(nearest - hint) ? at : nearest),
    first,
  );
  const length = whole.length > 0 ? selection.length : trimmed.length;
  return { startLine: lineAt(text, start), endLine: lineAt(text, start + length) };
}

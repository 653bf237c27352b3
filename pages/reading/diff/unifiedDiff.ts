/** What a diff tells of one place in a text: all of it, or the lines around a change. */
interface DiffPart {
  readonly previous?: string;
  readonly next?: string;
  /** How many lines stand before it. */
  readonly oldOffset: number;
  readonly newOffset: number;
}

const PART = /^@@ (?:-([0-9]{1,9})[^+]{0,20} \+([0-9]{1,9}))?.* @@/;

/**
 * The lines of a change behind its two header lines. Only these are headers: a removed line that
 * itself begins with dashes, such as the break between two scenes, is text of the author.
 */
function diffBody(diff: string): string[] {
  const lines = diff.split('\n');
  if (lines[0]?.startsWith('--- ')) lines.shift();
  if (lines[0]?.startsWith('+++ ')) lines.shift();
  return lines;
}

function readPart(lines: readonly string[], [, old = 1, now = 1]: readonly unknown[]): DiffPart {
  const previous: string[] = [];
  const next: string[] = [];
  for (const line of lines) {
    const isOld = line.startsWith('-');
    const isNew = line.startsWith('+');
    const content = isOld || isNew || line.startsWith(' ') ? line.slice(1) : line;
    if (!isNew) previous.push(content);
    if (!isOld) next.push(content);
  }
  const [oldOffset, newOffset] = [Number(old) - 1, Number(now) - 1];
  return { previous: previous.join('\n'), next: next.join('\n'), oldOffset, newOffset };
}

export function splitUnifiedDiff(diff = ''): DiffPart[] {
  if (!diff) return [];
  const parts: DiffPart[] = [];
  let lines: string[] = [];
  let head: readonly unknown[] = [];
  for (const line of diffBody(diff)) {
    const found = PART.exec(line);
    if (!found) lines.push(line);
    else {
      if (lines.length > 0) parts.push(readPart(lines, head));
      [head, lines] = [found, []];
    }
  }
  return [...parts, readPart(lines, head)];
}

interface Sides {
  readonly previous?: string;
  readonly next?: string;
}

/**
 * The lines of a change behind its two header lines. Only these are headers: a removed line that
 * itself begins with dashes, such as the break between two scenes, is text of the author.
 */
function diffBody(diff: string): string[] {
  const lines = diff.split('\n');
  if (lines[0]?.startsWith('--- ')) lines.shift();
  if (lines[0]?.startsWith('+++ ')) lines.shift();
  return lines.filter((line) => !/^@@ .* @@/.test(line));
}

export function splitUnifiedDiff(diff = ''): Sides {
  if (!diff) return {};
  const previous: string[] = [];
  const next: string[] = [];
  for (const line of diffBody(diff)) {
    const isOld = line.startsWith('-');
    const isNew = line.startsWith('+');
    const content = isOld || isNew || line.startsWith(' ') ? line.slice(1) : line;
    if (!isNew) previous.push(content);
    if (!isOld) next.push(content);
  }
  return { previous: previous.join('\n'), next: next.join('\n') };
}

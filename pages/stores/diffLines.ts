/**
 * The lines of a change behind its two header lines. Only these are headers: a removed line that
 * itself begins with dashes, such as the break between two scenes, is text of the author.
 */
export function diffBody(diff: string): string[] {
  const lines = diff.split('\n');
  if (lines[0]?.startsWith('--- ')) lines.shift();
  if (lines[0]?.startsWith('+++ ')) lines.shift();
  return lines.filter((line) => !/^@@ .* @@/.test(line));
}

export interface LineCounts {
  readonly additions: number;
  readonly deletions: number;
}

/** The diff of a change holds the old text whole and then the new one, and so do its figures. */
export function countDiffLines(diff = ''): LineCounts {
  let additions = 0;
  let deletions = 0;
  for (const line of diffBody(diff)) {
    if (line.startsWith('+')) additions += 1;
    else if (line.startsWith('-')) deletions += 1;
  }
  return { additions, deletions };
}

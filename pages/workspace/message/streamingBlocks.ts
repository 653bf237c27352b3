export interface StreamingBlocks {
  /** Blocks that will not change any more. */
  readonly completed: readonly string[];
  /** The text that is still coming in. */
  readonly active: string;
}

/** Cuts a growing text at its blank lines; those inside a code fence belong to the code. */
export function splitStreamingMarkdown(text: string): StreamingBlocks {
  const completed: string[] = [];
  let lines: string[] = [];
  let fence = '';
  for (const line of text.replace(/^(?:[ \t]*\n)+/, '').split('\n')) {
    const [, marks = ''] = /^\s*(`{3,}|~{3,})/.exec(line) ?? [];
    if (!fence && !line.trim()) {
      const block = lines.join('\n').trimEnd();
      if (block) completed.push(block);
      lines = [];
      continue;
    }
    lines.push(line);
    if (!fence) fence = marks;
    else if (marks.startsWith(fence)) fence = '';
  }
  return { completed, active: lines.join('\n') };
}

const isTableRow = (line = '') => line.trimStart().startsWith('|');

/**
 * The text that is still coming in, as far as it can be read: a table grows by whole rows, and what
 * has begun in bold is bold before its end is there.
 */
export function readableSoFar(active: string): string {
  const lines = active.split('\n');
  if (isTableRow(lines.at(-1))) lines.pop();
  // A table is one only from its second line on.
  if (isTableRow(lines.at(-1)) && !isTableRow(lines.at(-2))) lines.pop();
  const text = lines.join('\n');
  const isBoldOpen = (text.match(/\*\*/g)?.length ?? 0) % 2 === 1;
  if (!isBoldOpen || /^\s*(?:`{3}|~{3})/.test(text)) return text;
  return text.endsWith('**') ? text.slice(0, -2) : `${text.trimEnd()}**`;
}

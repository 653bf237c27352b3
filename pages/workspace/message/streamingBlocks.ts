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

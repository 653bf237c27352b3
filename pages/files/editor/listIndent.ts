const SIGN = /^ *(?:[-*+]|\d+[.)])(?= |$)/;
const NESTED = /^(?:[-*+]|\d+[.)]) .*\n(\t| {4})(?:[-*+]|\d+[.)]) /m;

/**
 * Authors indent what stands below an item by a tab or four blanks, whatever its sign. The kit indents it as
 * far as the item's own text.
 */
export function withOwnIndent(source: string): ((written: string) => string) | undefined {
  const indent = NESTED.exec(source)?.[1];
  if (!indent) return undefined;
  return (written) => {
    /** Where the text of each item around begins. */
    const around: number[] = [];
    const indented = (line: string) => {
      const blanks = line.search(/[^ ]/);
      if (blanks < 0) return line;
      while ((around.at(-1) ?? 0) > blanks) around.pop();
      const own = indent.repeat(around.length) + line.slice(around.at(-1) ?? 0);
      const [sign] = SIGN.exec(line) ?? [];
      if (sign) around.push(sign.length + 1);
      return own;
    };
    return written.split('\n').map(indented).join('\n');
  };
}

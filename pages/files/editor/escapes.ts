import type { Node } from '@milkdown/kit/prose/model';
import type { MarkdownKit } from './markdownKit';
import { readsAlike } from './meaning';

const ESCAPE = /\\([!-/:-@[-`{-~])|&#x(?:20|9);/g;
const BLANKS: Readonly<Record<string, string>> = { '&#x20;': ' ', '&#x9;': '\t' };

const withoutEscapes = (text: string) =>
  text.replace(ESCAPE, (escaped, sign?: string) => sign ?? BLANKS[escaped] ?? escaped);

/** A line keeps the escapes of those signs that would say something else without. */
function plainLine(line: string, references: string, kit: MarkdownKit): string {
  const isSame = (one: string, other: string) =>
    readsAlike(`${one}\n\n${references}`, `${other}\n\n${references}`, kit);
  const bare = withoutEscapes(line);
  if (bare === line || isSame(line, bare)) return bare;
  let text = line;
  for (const escaped of new Set(line.match(ESCAPE))) {
    const plain = text.replaceAll(escaped, withoutEscapes(escaped));
    if (isSame(text, plain)) text = plain;
  }
  return text;
}

/** One sentence with two stars must not put backslashes into all others: each line by itself. */
const plainLines = (text: string, references: string, kit: MarkdownKit) =>
  text
    .split('\n')
    .map((line) => plainLine(line, references, kit))
    .join('\n');

/** The kit escapes more than it must: 【系统】[获得经验] needs no backslash. Whether all is said is seen when it is read. */
export const writePlain = (blocks: readonly Node[], references: string, kit: MarkdownKit) =>
  plainLines(kit.write(blocks), references, kit);

import type { Node } from '@milkdown/kit/prose/model';
import type { MarkdownKit } from './markdownKit';
import { readsAlike, says } from './meaning';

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

/** The lines that were written last. While the author types in one, the others stay as they are. */
let lastWritten = { references: '', lines: new Map<string, string>() };

/** One sentence with two stars must not put backslashes into all others: each line by itself. */
function plainLines(text: string, references: string, kit: MarkdownKit) {
  const before = lastWritten.references === references ? lastWritten.lines : undefined;
  const lines = new Map<string, string>();
  for (const line of text.split('\n')) {
    lines.set(line, before?.get(line) ?? plainLine(line, references, kit));
  }
  lastWritten = { references, lines };
  return (some: string) =>
    some
      .split('\n')
      .map((line) => lines.get(line) ?? line)
      .join('\n');
}

const written = new WeakMap<
  Node,
  { readonly references: string; readonly own: string; readonly text: string }
>();

/** Beside another list the kit takes another sign. */
function writeBelow(above: Node, block: Node, kit: MarkdownKit): string {
  const both = kit.write([above, block]);
  return both.slice(kit.write([above]).length).trimStart();
}

/**
 * The kit escapes more than it must: 【系统】[获得经验] needs no backslash. Of several blocks one that would
 * say something else without keeps them; whether one alone does is seen when its edit is read.
 */
export function writePlain(blocks: readonly Node[], references: string, kit: MarkdownKit): string {
  const all = kit.write(blocks);
  const inPlainLines = plainLines(all, references, kit);
  if (blocks.length === 1) return inPlainLines(all);
  const writeBlock = (block: Node, own: string): string => {
    const known = written.get(block);
    if (known?.references === references && known.own === own) return known.text;
    const plain = inPlainLines(own);
    const isSaid = plain === own || says(`${plain}\n\n${references}`, [block], kit);
    const text = isSaid ? plain : own;
    written.set(block, { references, own, text });
    return text;
  };
  let text = '';
  let at = 0;
  for (const [i, block] of blocks.entries()) {
    const above = blocks[i - 1];
    const alone = kit.write([block]);
    const own = above && !all.includes(alone, at) ? writeBelow(above, block, kit) : alone;
    const start = all.indexOf(own, at);
    if (start < 0) continue;
    text += all.slice(at, start) + writeBlock(block, own);
    at = start + own.length;
  }
  return text + all.slice(at);
}

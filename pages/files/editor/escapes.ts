import type { Node } from '@milkdown/kit/prose/model';
import type { MarkdownKit } from './markdownKit';
import { readsAlike, says } from './meaning';

const ESCAPE = /\\([!-/:-@[-`{-~])|&#x(?:20|9);/g;
const BLANKS: Readonly<Record<string, string>> = { '&#x20;': ' ', '&#x9;': '\t' };

const withoutEscapes = (text: string) =>
  text.replace(ESCAPE, (escaped, sign?: string) => sign ?? BLANKS[escaped] ?? escaped);

/** A line keeps the escapes of those signs that would say something else without. */
function plainLine(line: string, references: string, kit: MarkdownKit): string {
  let text = line;
  for (const escaped of new Set(line.match(ESCAPE))) {
    const plain = text.replaceAll(escaped, withoutEscapes(escaped));
    const isSame = readsAlike(`${text}\n\n${references}`, `${plain}\n\n${references}`, kit);
    if (isSame) text = plain;
  }
  return text;
}

/** One sentence with two stars must not put backslashes into all others. */
const plainLines = (text: string, references: string, kit: MarkdownKit): string =>
  text
    .split('\n')
    .map((line) => plainLine(line, references, kit))
    .join('\n');

interface Plain {
  readonly references: string;
  readonly text: string;
}

const written = new WeakMap<Node, Plain>();

/** The kit escapes more than it must: 【系统】[获得经验] needs no backslash. */
function writePlainBlock(block: Node, own: string, references: string, kit: MarkdownKit): string {
  const known = written.get(block);
  if (known?.references === references) return known.text;
  const isSaid = (text: string) => text === own || says(`${text}\n\n${references}`, [block], kit);
  let text = withoutEscapes(own);
  if (!isSaid(text)) text = plainLines(own, references, kit);
  if (!isSaid(text)) text = own;
  written.set(block, { references, text });
  return text;
}

/** Blocks without escapes but in those that would say something else without. */
export function writePlain(blocks: readonly Node[], references: string, kit: MarkdownKit): string {
  const all = kit.write(blocks);
  let text = '';
  let at = 0;
  for (const block of blocks) {
    const own = kit.write([block]);
    const start = all.indexOf(own, at);
    // Beside another list the kit may take another sign.
    if (start < 0) continue;
    text += all.slice(at, start) + writePlainBlock(block, own, references, kit);
    at = start + own.length;
  }
  return text + all.slice(at);
}

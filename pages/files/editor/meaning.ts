import type { Node } from '@milkdown/kit/prose/model';
import type { MarkdownKit } from './markdownKit';

/** Empty paragraphs are only space on the page, and Markdown keeps none. */
export const isEmptyParagraph = (block: Node): boolean =>
  block.type.name === 'paragraph' && block.childCount === 0;

/** Whether a text, once opened again, holds these blocks, or what the kit itself would keep of them. */
export function says(text: string, blocks: readonly Node[], kit: MarkdownKit): boolean {
  const meaning = meaningOf(kit.read(text));
  return meaning === meaningOf(blocks) || meaning === meaningOf(kit.read(kit.write(blocks)));
}

/** What a block is written with, not what it says. */
const MANNER = new Set(['id', 'label', 'listType', 'spread', 'marker', 'sign', 'counts']);

interface Words {
  readonly type?: string;
  readonly content?: readonly Words[];
  readonly text?: string;
  readonly marks?: readonly {
    readonly type: string;
    readonly attrs?: { readonly href?: string };
  }[];
}

/** Markdown drops the blanks at the edges of a line, and the author's indent with them. */
function withoutEdges(children: readonly Words[]): readonly Words[] {
  return children
    .map((child, i) => {
      let { text } = child;
      if (text === undefined) return child;
      const [before, after] = [children[i - 1], children[i + 1]];
      if (!before || before.type === 'hardbreak') text = text.replace(/^[ \t]+/, '');
      if (!after || after.type === 'hardbreak') text = text.replace(/[ \t]+$/, '');
      return { ...child, text };
    })
    .filter(({ text }) => text !== '');
}

/** An address that stands in a text is read as a link, whether the author made one of it or not. */
function withoutOwnLinks(children: readonly Words[]): readonly Words[] {
  const joined: Words[] = [];
  for (const { text, marks = [], ...rest } of children) {
    const others = marks.filter(
      ({ type, attrs }) => type !== 'link' || attrs?.href?.replace(/^mailto:/, '') !== text,
    );
    const last = joined.at(-1);
    const goesOn = last?.text !== undefined && text !== undefined;
    if (goesOn && JSON.stringify(last.marks) === JSON.stringify(others)) {
      joined.splice(-1, 1, { ...last, text: last.text + text });
    } else joined.push({ text, marks: others, ...rest });
  }
  return joined;
}

const isEmptyCell = ({ type, content = [] }: Words) =>
  type === 'table_cell' && content.every((paragraph) => !paragraph.content);

/** A row of a table may lack its last cells. */
const withoutEmptyEnd = (children: readonly Words[]): readonly Words[] =>
  children.slice(0, children.findLastIndex((child) => !isEmptyCell(child)) + 1);

/** Stands in the notes that are only there so that their references are read as such. */
export const NO_NOTE = '\u2063';

const meaningOf = (blocks: readonly Node[]): string =>
  JSON.stringify(
    blocks.filter((block) => !isEmptyParagraph(block) && block.textContent !== NO_NOTE),
    (key, value) => {
      if (MANNER.has(key)) return undefined;
      return key === 'content' ? withoutEmptyEnd(withoutEdges(withoutOwnLinks(value))) : value;
    },
  );

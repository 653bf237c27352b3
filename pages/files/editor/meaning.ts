import type { Node } from '@milkdown/kit/prose/model';
import { isLineBreak } from './lineBreaks';
import type { MarkdownKit } from './markdownKit';

/** Empty paragraphs are only space on the page, and so is an indent that waits for its words. */
export const isEmptyParagraph = ({ type, children }: Node): boolean =>
  type.name === 'paragraph' &&
  children.every((child) => isLineBreak(child) || /^[ \t]+$/.test(child.text ?? ''));

/** Whether a text, once opened again, holds these blocks, or what the kit itself would keep of them. */
export function says(text: string, blocks: readonly Node[], kit: MarkdownKit): boolean {
  const meaning = meaningOf(kit.read(text));
  return meaning === meaningOf(blocks) || meaning === meaningOf(kit.read(kit.write(blocks)));
}

/** Whether two texts say the same. */
export const readsAlike = (one: string, other: string, kit: MarkdownKit): boolean =>
  meaningOf(kit.read(one)) === meaningOf(kit.read(other));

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
      if (!after || after.type === 'hardbreak') text = text.replace(/(?<![ \t])[ \t]+$/, '');
      return { ...child, text };
    })
    .filter(({ text }) => text !== '');
}

/** Two lists of one kind beside each other look like one, and are one as soon as the text is read. */
function withJoinedLists(children: readonly Words[]): readonly Words[] {
  const joined: Words[] = [];
  for (const child of children) {
    const last = joined.at(-1);
    const goesOn = child.type?.endsWith('_list') && last?.type === child.type;
    const content = goesOn && [...(last.content ?? []), ...(child.content ?? [])];
    if (content) joined.splice(-1, 1, { ...last, content });
    else joined.push(child);
  }
  return joined;
}

interface Note extends Words {
  readonly attrs?: { readonly label?: string };
}

/** A note that was typed by hand, with its sign in the text, is one as soon as the text is read. */
function withNotesAsTyped(word: Note): Words {
  const sign = `[^${word.attrs?.label}]`;
  if (word.type === 'footnote_reference') return { type: 'text', text: sign };
  const [paragraph, ...others] = word.content ?? [];
  if (word.type !== 'footnote_definition' || others.length > 0) return word;
  return {
    ...paragraph,
    content: [{ type: 'text', text: `${sign}: ` }, ...(paragraph?.content ?? [])],
  };
}

/** Whether these words are read as a link to this address by themselves. */
export const isBareAddress = (address?: string, text = ''): boolean =>
  address === text ||
  address === `mailto:${text}` ||
  (text.startsWith('www.') && address === `http://${text}`);

/** An address that stands in a text is read as a link, whether the author made one of it or not. */
function withoutOwnLinks(children: readonly Words[]): readonly Words[] {
  const joined: Words[] = [];
  for (const { text, marks = [], ...rest } of children) {
    const others = marks.filter(
      ({ type, attrs }) => type !== 'link' || !isBareAddress(attrs?.href, text),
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
    withJoinedLists(
      blocks
        .filter((block) => !isEmptyParagraph(block) && block.textContent !== NO_NOTE)
        .map((block) => withNotesAsTyped(block.toJSON())),
    ),
    (key, value) => {
      if (MANNER.has(key)) return undefined;
      if (key !== 'content') return value;
      return withoutEmptyEnd(
        withoutEdges(withoutOwnLinks(withJoinedLists(value.map(withNotesAsTyped)))),
      );
    },
  );

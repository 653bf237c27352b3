import type { remarkStringifyOptionsCtx } from '@milkdown/kit/core';
import type { SliceType } from '@milkdown/kit/ctx';

type Options = typeof remarkStringifyOptionsCtx extends SliceType<infer T, string> ? T : never;
type Handlers = NonNullable<Options['handlers']>;
type Join = NonNullable<Options['join']>[number];
type Handle = NonNullable<Handlers['strong']>;

/**
 * A mark next to a blank is none: `**　　他说**` would show its asterisks. The author's indent, and
 * whatever else is blank at the edges, stands outside of the marks.
 */
const withBlanksOutside =
  (write: Handle, length: number): Handle =>
  (...place) => {
    const written = write(...place);
    const mark = written.slice(0, length);
    const inner = written.slice(length, -length);
    const words = inner.trim();
    return words ? inner.replace(words, () => mark + words + mark) : inner;
  };

/** Within a word underscores are no marks: `who_o_nly` would show them. */
const withMarksInWords =
  (write: Handle): Handle =>
  (node, parent, state, info) => {
    const isInWord = /[\p{L}\p{N}]$/u.test(info.before) || /^[\p{L}\p{N}]/u.test(info.after);
    return write(isInWord ? { ...node, marker: '*' } : node, parent, state, info);
  };

const writeDeleted: Handle = (node, _parent, state, info) =>
  `~~${state.containerPhrasing(node, { ...info, before: '~~', after: '~' })}~~`;

/** A row of a table is one line: a line break in a cell is a tag there. */
const withTagsInCells =
  (write: Handle): Handle =>
  (node, parent, state, info) => {
    if (!state.stack.includes('tableCell')) return write(node, parent, state, info);
    const lines: string[] = node.value.split('\n');
    return lines.map((value) => write({ ...node, value }, parent, state, info)).join('<br>');
  };

/** The kit leaves text before a blank as it is, also "- " at the beginning of a line. */
const writeText: Handle = ({ value }, _parent, state, info) =>
  state.safe(value, { ...info, encode: [] });

/** An empty paragraph is a blank line more, not one with blank lines around it. */
export const joinSpace: Join = (left) =>
  left.type === 'paragraph' && left.children.every((child) => child.type === 'text' && !child.value)
    ? 0
    : undefined;

/** The kit's ways of writing text and marks, as far as they would lose what the author sees. */
export function soundHandlers({ strong, emphasis, ...others }: Handlers): Handlers {
  return {
    ...others,
    text: withTagsInCells(writeText),
    ...(strong && { strong: withBlanksOutside(withMarksInWords(strong), 2) }),
    ...(emphasis && { emphasis: withBlanksOutside(withMarksInWords(emphasis), 1) }),
    break: (_node, _parent, { stack }) => (stack.includes('tableCell') ? '<br>' : '\\\n'),
    delete: withBlanksOutside(writeDeleted, 2),
  };
}

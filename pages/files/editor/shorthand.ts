import { emphasisSchema, strongSchema } from '@milkdown/kit/preset/commonmark';
import { strikethroughSchema } from '@milkdown/kit/preset/gfm';
import { customInputRulesKey, markRule } from '@milkdown/kit/prose';
import { splitBlock } from '@milkdown/kit/prose/commands';
import { closeHistory } from '@milkdown/kit/prose/history';
import { undoInputRule } from '@milkdown/kit/prose/inputrules';
import type { Node, ResolvedPos } from '@milkdown/kit/prose/model';
import type { Transaction } from '@milkdown/kit/prose/state';
import { isInTable } from '@milkdown/kit/prose/tables';
import type { EditorView } from '@milkdown/kit/prose/view';
import { $inputRule } from '@milkdown/kit/utils';

/** One tilde is a drawn-out word, 好~, and only two strike something out, as when a text is read. */
export const strikeWithTwoTildes = $inputRule((ctx) =>
  markRule(/(?<![\w:/~])~~(?![~\s])(.*?[^~\s])~~$/, strikethroughSchema.type(ctx)),
);

/** Within a word of any script underscores are letters, 合同_v2_终稿, as when a text is read. */
export const markWithUnderscores = [
  $inputRule((ctx) =>
    markRule(/(?<![\p{L}\p{N}_:/])_(?![_\s])(.*?[^_\s])_$/u, emphasisSchema.type(ctx), {
      getAttr: () => ({ marker: '_' }),
    }),
  ),
  $inputRule((ctx) =>
    markRule(
      /(?<![\w:/])(?:\*\*|(?<![\p{L}\p{N}])__)([^*_]+?)(?:\*\*|__)(?![\w/])$/u,
      strongSchema.type(ctx),
      { getAttr: ([typed]) => ({ marker: typed.startsWith('*') ? '*' : '_' }) },
    ),
  ),
];

/** Turns what stands before this place into what it is short for, such as `**` into bold. */
const readShorthand = (view: EditorView, place: number) =>
  view.someProp('handleTextInput', (read) => read(view, place, place, '', () => view.state.tr));

const isBehindDollar = ({ nodeBefore }: ResolvedPos) => nodeBefore?.text?.endsWith('$') === true;

let isReadingFormula = false;

/** A price is no formula: behind a dollar sign only the next letter tells. */
export function readFormula(view: EditorView, place: number, next: string): boolean {
  if (!isBehindDollar(view.state.doc.resolve(place)) || /^\d/.test(next)) return false;
  isReadingFormula = true;
  const isRead = readShorthand(view, place) === true;
  isReadingFormula = false;
  return isRead;
}

/**
 * Looks for shorthand in text that now stands behind this place. A wide blank is a letter like others:
 * behind it no list begins and no quote.
 */
export function readTyped(view: EditorView, place: number, text: string): void {
  if (readFormula(view, place, text) || /[$　]$/.test(text)) return;
  const { parent, parentOffset } = view.state.selection.$from;
  const line = parent.textBetween(0, parentOffset);
  if (/\s$/.test(text) && /^\s*　/.test(line)) return;
  // A scene rule would tear the table apart. In a cell dashes say that there is nothing.
  if (isInTable(view.state) && /^(?:---|[*_]{3}\s)$/.test(line)) return;
  readShorthand(view, place + text.length);
}

const LONE_SIGN = /^\s*(?:\d+\.|[-+*>]|#{1,6}|\$\$)$/;

/**
 * On a line of its own "1." numbers a part of the story, and "*" ends one. The kit would take Enter for the
 * blank behind which a list begins.
 */
export function endLineOfSign({ state, dispatch }: EditorView): boolean {
  const { $from, empty } = state.selection;
  const isLone = $from.depth === 1 && empty && LONE_SIGN.test($from.parent.textContent);
  return isLone && splitBlock(state, dispatch);
}

/** With a third tilde two others strike nothing out. */
export function takeBackStrike({ state, dispatch }: EditorView): boolean {
  const marks = state.selection.$from.nodeBefore?.marks ?? [];
  return marks.some(({ type }) => type.name === 'strike_through') && undoInputRule(state, dispatch);
}

/** What shorthand did is a step of its own, so that undo takes that back and not the sentence. */
export function inStepsOfShorthand(this: EditorView, tr: Transaction): void {
  const isShorthand = tr.getMeta(customInputRulesKey) !== undefined;
  // The kit looks for shorthand behind each word of an input method, before the next letter is known.
  if (isShorthand && !isReadingFormula && isBehindDollar(this.state.selection.$from)) return;
  this.updateState(this.state.apply(isShorthand ? closeHistory(tr) : tr));
  if (!isShorthand) return;
  this.updateState(this.state.apply(closeHistory(this.state.tr)));
  lastMade.set(this, this.state.doc);
}

/** The document as the last shorthand has left it. */
const lastMade = new WeakMap<EditorView, Node>();

/** Many draw a long line between two scenes. The third dash has made it, and the others belong to it. */
export const isStillDrawing = (view: EditorView, text: string): boolean => {
  const { doc, selection } = view.state;
  if (text !== '-' || lastMade.get(view) !== doc) return false;
  return doc.resolve(selection.$from.before(1)).nodeBefore?.type.name === 'hr';
};

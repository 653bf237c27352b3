import { emphasisSchema, linkSchema, strongSchema } from '@milkdown/kit/preset/commonmark';
import { strikethroughSchema } from '@milkdown/kit/preset/gfm';
import { customInputRulesKey, markRule } from '@milkdown/kit/prose';
import { closeHistory } from '@milkdown/kit/prose/history';
import { InputRule, undoInputRule } from '@milkdown/kit/prose/inputrules';
import type { Node, ResolvedPos } from '@milkdown/kit/prose/model';
import type { Transaction } from '@milkdown/kit/prose/state';
import { isInTable } from '@milkdown/kit/prose/tables';
import type { EditorView } from '@milkdown/kit/prose/view';
import { $inputRule } from '@milkdown/kit/utils';
import { isNewRule } from './besideBlocks';

/** One tilde is a drawn-out word, 好~, and only two strike something out, as when a text is read. */
const STRUCK = /(?<![\w:/~])~~(?![~\s])(.*?[^~\s])~~$/;
/** Within a word of any script underscores are letters, 合同_v2_终稿, as when a text is read. */
const SLANTED = /(?<![\p{L}\p{N}_:/])_(?![_\s])(.*?[^_\s])_$/u;
/** Stars in two lines are two notes. A line break is read as this letter. */
const STARRED = /(?<!\*)\*([^*\uFFFC]+)\*$/;
const BOLD = /(?<![\w:/])(?:\*\*|(?<![\p{L}\p{N}])__)([^*_]+?)(?:\*\*|__)(?![\w/])$/u;
/** A game may say [等级](+1): only documents and websites have an address. */
const LINKED = /(?<!!)\[([^[\]]+)\]\((?=<?https?:|.*\.md\b)(?:<[^<>]+>|[^\s()<>]+)\)$/;

const marker = ([typed]: RegExpMatchArray) => ({ marker: typed[0] });
const href = ([typed]: RegExpMatchArray) => ({ href: /\(<?([^<>]+)>?\)$/.exec(typed)?.[1] });

export const typedMarks = [
  $inputRule((ctx) => markRule(STRUCK, strikethroughSchema.type(ctx))),
  ...[SLANTED, STARRED].map((slanted) =>
    $inputRule((ctx) => markRule(slanted, emphasisSchema.type(ctx), { getAttr: marker })),
  ),
  $inputRule((ctx) => markRule(BOLD, strongSchema.type(ctx), { getAttr: marker })),
  $inputRule((ctx) => markRule(LINKED, linkSchema.type(ctx), { getAttr: href })),
];

/**
 * A line between two scenes, however it is drawn: `---`, `*****` or `* * *`. The first sign of the last one has
 * begun a list.
 */
export const drawnRule = $inputRule(
  () =>
    new InputRule(/^(?:---|([-*_])\1{2,}\s|([*-]) \2)$/, (state, [, , isInList], start, end) => {
      // It would tear the table apart. In a cell dashes say that there is nothing.
      if (isInTable(state)) return null;
      const { schema, doc, tr } = state;
      const $start = doc.resolve(start);
      const rule = schema.node('hr');
      if (!isInList) return tr.replaceWith(start - 1, end, rule);
      const isOwnList = $start.depth === 3 && $start.node(1).childCount === 1;
      return isOwnList ? tr.replaceWith($start.before(1), $start.after(1), rule) : null;
    }),
);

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
  readShorthand(view, place + text.length);
}

/** Behind these Enter begins code, or ends a line between two scenes. */
const ENDED_BY_ENTER = /^(?:```[a-z]*|([-*_])\1{2,})$/;

/**
 * Enter is no blank: on a line of its own "1." numbers a part of the story, and "*" ends one. The kit would begin
 * a list there.
 */
export function endLine(view: EditorView, event: KeyboardEvent): boolean {
  const { $from } = view.state.selection;
  if (ENDED_BY_ENTER.test($from.parent.textBetween(0, $from.parentOffset))) return false;
  const others = view.state.plugins.filter(({ spec }) => spec.key !== customInputRulesKey);
  return others.some((plugin) => plugin.props.handleKeyDown?.call(plugin, view, event) === true);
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
  if (tr.steps.some(isNewRule)) drawn.set(this, { doc: this.state.doc, at: Date.now() });
}

/** The document in which a line has just been drawn between two scenes. */
const drawn = new WeakMap<EditorView, { readonly doc: Node; readonly at: number }>();

/** How long an author may take from one sign of a line to the next, in milliseconds. */
const DRAWING = 1000;

/** Many draw a long line, and end it with Enter. The third dash has made it, and what comes right behind belongs to it. */
export function drawOn(view: EditorView, key: string): boolean {
  const { doc } = view.state;
  const last = drawn.get(view);
  const isLine = last?.doc === doc && Date.now() - last.at < DRAWING;
  const isDash = key === '-';
  if (isLine && isDash) drawn.set(view, { doc, at: Date.now() });
  else drawn.delete(view);
  return isLine && (isDash || key === 'Enter');
}

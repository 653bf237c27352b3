import { commandsCtx } from '@milkdown/kit/core';
import type { Ctx } from '@milkdown/kit/ctx';
import { addRowAfterCommand } from '@milkdown/kit/preset/gfm';
import { goToNextCell, isInTable } from '@milkdown/kit/prose/tables';
import type { EditorView } from '@milkdown/kit/prose/view';
import { stepBehindSelected } from './besideBlocks';
import { breakLine } from './lineBreaks';

/**
 * Dictation, text snippets and the like put in several letters at once. The kit's shorthand, such as
 * `**` for bold, counts on one: given more, it takes away what stands behind them. So only the last
 * letter is left to it.
 */
export function insertText(view: EditorView, from: number, to: number, text: string): boolean {
  const { selection } = view.state;
  stepBehindSelected(view);
  if (view.state.selection !== selection) {
    view.dispatch(view.state.tr.insertText(text).scrollIntoView());
    return true;
  }
  const last = Array.from(text).at(-1) ?? '';
  const first = text.slice(0, text.length - last.length);
  // An input method is still at work in the page, which must stay as it is.
  if (!first || view.composing) return false;
  view.dispatch(view.state.tr.insertText(first, from, to));
  const at = from + first.length;
  const insertLast = () => view.state.tr.insertText(last, at);
  const isShorthand = view.someProp('handleTextInput', (handle) =>
    handle(view, at, at, last, insertLast),
  );
  if (!isShorthand) view.dispatch(insertLast().scrollIntoView());
  return true;
}

const INPUT_METHOD = 229;

export const pressKey =
  (ctx: Ctx) =>
  (view: EditorView, { key, keyCode, shiftKey }: KeyboardEvent): boolean => {
    if (keyCode === INPUT_METHOD) stepBehindSelected(view);
    const broken = key === 'Enter' && shiftKey ? breakLine(view.state) : undefined;
    if (broken) view.dispatch(broken);
    if (broken) return true;
    const isAtEnd =
      key === 'Tab' && !shiftKey && isInTable(view.state) && !goToNextCell(1)(view.state);
    // Behind the last cell a table goes on.
    if (isAtEnd) {
      ctx.get(commandsCtx).call(addRowAfterCommand.key);
      goToNextCell(1)(view.state, view.dispatch);
    }
    return isAtEnd;
  };

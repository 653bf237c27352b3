import { commandsCtx } from '@milkdown/kit/core';
import type { Ctx } from '@milkdown/kit/ctx';
import { addRowAfterCommand } from '@milkdown/kit/preset/gfm';
import { closeHistory, redo } from '@milkdown/kit/prose/history';
import { Plugin, Selection, type Transaction } from '@milkdown/kit/prose/state';
import { goToNextCell, isInTable } from '@milkdown/kit/prose/tables';
import type { EditorView } from '@milkdown/kit/prose/view';
import { $prose } from '@milkdown/kit/utils';
import { stepBehindSelected } from './besideBlocks';
import { breakLine } from './lineBreaks';
import { beginTask } from './listSigns';
import { drawOn, endLine, readFormula, readTyped, takeBackStrike } from './shorthand';

/** What an input method writes is undone by itself, and not with all that was spoken without a pause. */
export const beginUndoStep = (view: EditorView): void => view.dispatch(closeHistory(view.state.tr));

/** Text goes in as a whole, from keys as from dictation, and is only then looked at for shorthand. */
export function insertText(
  view: EditorView,
  from: number,
  _to: number,
  text: string,
  write: () => Transaction,
): boolean {
  if (!text) return false;
  if (drawOn(view, text)) return true;
  const { selection } = view.state;
  stepBehindSelected(view);
  const isElsewhere = view.state.selection !== selection;
  if (isElsewhere || (text.startsWith('~') && takeBackStrike(view))) {
    view.dispatch(view.state.tr.insertText(text).scrollIntoView());
    return true;
  }
  // An input method is still at work in the page, which must stay as it is.
  if (view.composing) return false;
  if (text.length > 1) beginUndoStep(view);
  view.dispatch(write());
  readTyped(view, from, text);
  return true;
}

/**
 * With Caps Lock on, Shift gives the small letter, and the key for redo would undo. Code in the text has a field of
 * its own, which would take the key first.
 */
export const redoWithCapsLock = $prose(
  () =>
    new Plugin({
      view(view) {
        const press = (event: KeyboardEvent) => {
          if (event.key !== 'z' || !event.shiftKey || !(event.ctrlKey || event.metaKey)) return;
          redo(view.state, view.dispatch);
          event.preventDefault();
          event.stopPropagation();
        };
        view.dom.addEventListener('keydown', press, true);
        return {};
      },
    }),
);

const INPUT_METHOD = 229;

export const pressKey =
  (ctx: Ctx) =>
  (view: EditorView, event: KeyboardEvent): boolean => {
    const { key, code, keyCode, shiftKey } = event;
    if (keyCode === INPUT_METHOD && !view.composing) {
      stepBehindSelected(view);
      readFormula(view, view.state.selection.from, /\d$/.exec(code)?.[0] ?? '');
    }
    const isModified = event.ctrlKey || event.metaKey || keyCode === INPUT_METHOD;
    // The kit would go on below the table, however many rows lie between.
    const isInCell = key === 'Enter' && !isModified && isInTable(view.state);
    // Tab has selected the words of the cell. They stay.
    const end = isInCell && Selection.near(view.state.selection.$to, -1);
    if (end) view.dispatch(view.state.tr.setSelection(end));
    const broken = key === 'Enter' && (shiftKey || isInCell) ? breakLine(view.state) : undefined;
    if (broken) view.dispatch(broken);
    if (broken) return true;
    if (key === 'Enter') {
      readFormula(view, view.state.selection.from, '');
      if (keyCode === INPUT_METHOD) return false;
      return drawOn(view, key) || (!isModified && beginTask(view)) || endLine(view, event);
    }
    const isAtEnd =
      key === 'Tab' && !shiftKey && isInTable(view.state) && !goToNextCell(1)(view.state);
    // Behind the last cell a table goes on.
    if (isAtEnd) {
      ctx.get(commandsCtx).call(addRowAfterCommand.key);
      goToNextCell(1)(view.state, view.dispatch);
    }
    return isAtEnd;
  };

import { ChangeSet } from '@codemirror/state';
import { changedSentences } from '../../shared/changedSentences';
import { changeBetween } from '../../shared/lineDiff';
import { measureTextareaCaret } from './selection/textareaCaret';

/** A browser puts in more lines than these sooner with the whole text. */
const MANY_LINES = 300;

/** Writes another text over an area's, where the two differ. The caret stands behind that. */
export function rewrite(area: HTMLTextAreaElement, text: string): void {
  const { value: old } = area;
  if (old === text) return;
  const { head, tail } = changeBetween(old, text);
  const end = text.length - tail;
  const insert = text.slice(head, end);
  area.setSelectionRange(head, old.length - tail);
  // An edit, for a browser lays out a long text anew that is put in its place.
  if (insert.split('\n', MANY_LINES).length < MANY_LINES) {
    document.execCommand('insertText', false, insert);
  }
  if (area.value === text) return;
  area.value = text;
  area.setSelectionRange(end, end);
}

/** How far below the top of an area's text a letter of it stands. */
const depthOf = (area: HTMLTextAreaElement, offset: number): number =>
  measureTextareaCaret(area, offset, area).top + area.scrollTop;

/**
 * Puts a text from outside in the place of an area's. What is selected stays so, the line being written where it is in the
 * window, and the focus where it is.
 */
export function replaceText(area: HTMLTextAreaElement, text: string): void {
  const { value: old, scrollTop, selectionStart, selectionEnd, selectionDirection } = area;
  if (old === text) return;
  const changes = ChangeSet.of(changedSentences(old, text), old.length);
  const end = changes.mapPos(selectionEnd, -1);
  const isCaret = selectionStart === selectionEnd;
  const start = isCaret ? end : Math.min(end, changes.mapPos(selectionStart, 1));
  // To measure a long text takes its time, and most is added below.
  const isBelow = old.slice(0, selectionEnd) === text.slice(0, end);
  const depth = isBelow ? 0 : depthOf(area, selectionEnd);
  // Only where the author writes can there be an edit.
  if (document.activeElement === area) rewrite(area, text);
  else area.value = text;
  area.setSelectionRange(start, end, selectionDirection);
  area.scrollTop = scrollTop + (isBelow ? 0 : depthOf(area, end) - depth);
}

import { ChangeSet } from '@codemirror/state';
import { changeBetween, changedSentences } from '../../shared/joinTexts';

/** Writes another text over an area's, where the two differ. The caret stands behind that. */
export function rewrite(area: HTMLTextAreaElement, text: string): void {
  const { value: old } = area;
  if (old === text) return;
  const { head, tail } = changeBetween(old, text);
  area.setSelectionRange(head, old.length - tail);
  // An edit, for a browser lays out a long text anew that is put in its place.
  document.execCommand('insertText', false, text.slice(head, text.length - tail));
  if (area.value !== text) area.value = text;
}

/** Puts a text from outside in the place of an area's. The caret stays with its words, and the focus where it is. */
export function replaceText(area: HTMLTextAreaElement, text: string): void {
  const { value: old, scrollTop, selectionStart } = area;
  if (old === text) return;
  const caret = ChangeSet.of(changedSentences(old, text), old.length).mapPos(selectionStart, -1);
  // Only where the author writes can there be an edit.
  if (document.activeElement === area) rewrite(area, text);
  else area.value = text;
  area.setSelectionRange(caret, caret);
  area.scrollTop = scrollTop;
}

import { diffIndices } from 'node-diff3';
import { changeBetween } from '../../shared/joinTexts';

/** Which of the newer lines stands where one of the old ones did. */
export function lineNow(old: readonly string[], lines: readonly string[], line: number): number {
  const changes = diffIndices([...old], [...lines]);
  const change = changes.findLast(({ buffer1: [start] }) => start <= line);
  if (!change) return line;
  const [[start, gone], [startNow, added]] = [change.buffer1, change.buffer2];
  const further = line - start;
  if (further >= gone) return startNow + added + further - gone;
  return startNow + Math.max(0, Math.min(further, added - 1));
}

/** Where a place in a text has come to in a newer one: with its line, whatever has changed around that. */
function placeNow(old: string, text: string, place: number): number {
  const { head, tail } = changeBetween(old, text);
  if (place <= head) return place;
  if (place >= old.length - tail) return place + text.length - old.length;
  const lines = text.slice(head, text.length - tail).split('\n');
  const before = old.slice(head, place).split('\n');
  const line = lineNow(old.slice(head, old.length - tail).split('\n'), lines, before.length - 1);
  const start = lines.slice(0, line).reduce((sum, { length }) => sum + length + 1, head);
  return start + Math.min(before.at(-1)?.length ?? 0, lines[line]?.length ?? 0);
}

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

/** Puts a text from outside in the place of an area's. The caret stays in its line, and the focus where it is. */
export function replaceText(area: HTMLTextAreaElement, text: string): void {
  const { value: old, scrollTop, selectionStart } = area;
  if (old === text) return;
  const caret = placeNow(old, text, selectionStart);
  // Only where the author writes can there be an edit.
  if (document.activeElement === area) rewrite(area, text);
  else area.value = text;
  area.setSelectionRange(caret, caret);
  area.scrollTop = scrollTop;
}

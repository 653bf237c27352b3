import { diffIndices } from 'node-diff3';
import { changeBetween } from '../../shared/joinTexts';

const isTextField = (element: Element | null): boolean =>
  element instanceof HTMLElement &&
  (element.isContentEditable || element.matches('input, textarea'));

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

/**
 * Puts another text in the place of an area's, as an edit that the author can undo. Only where they
 * are writing elsewhere it cannot be undone: an edit needs the focus, and would break into a word.
 */
export function replaceText(area: HTMLTextAreaElement, text: string): void {
  const { value: old, scrollTop } = area;
  const focused = document.activeElement;
  if (focused !== area && isTextField(focused)) {
    area.value = text;
    return;
  }
  const { head, tail } = changeBetween(old, text);
  area.focus({ preventScroll: true });
  const caret = placeNow(old, text, area.selectionStart);
  area.setSelectionRange(head, old.length - tail);
  document.execCommand('insertText', false, text.slice(head, text.length - tail));
  if (area.value !== text) area.value = text;
  area.setSelectionRange(caret, caret);
  area.scrollTop = scrollTop;
  if (focused instanceof HTMLElement && focused !== area) focused.focus({ preventScroll: true });
}

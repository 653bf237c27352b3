const isTextField = (element: Element | null): boolean =>
  element instanceof HTMLElement &&
  (element.isContentEditable || element.matches('input, textarea'));

/** How many letters two texts have in common before and behind the place where they differ. */
export function changeBetween(old: string, text: string) {
  const shorter = Math.min(old.length, text.length);
  let head = 0;
  while (head < shorter && old[head] === text[head]) head += 1;
  let tail = 0;
  while (tail < shorter - head && old.at(-1 - tail) === text.at(-1 - tail)) tail += 1;
  return { head, tail };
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
  const caret = area.selectionStart;
  area.setSelectionRange(head, old.length - tail);
  document.execCommand('insertText', false, text.slice(head, text.length - tail));
  if (area.value !== text) area.value = text;
  area.setSelectionRange(caret, caret);
  area.scrollTop = scrollTop;
  if (focused instanceof HTMLElement && focused !== area) focused.focus({ preventScroll: true });
}

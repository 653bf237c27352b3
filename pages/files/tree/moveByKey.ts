import type { KeyboardEvent } from 'react';

export const FIRST_ROW = '.tree-row';

/** The arrows go from the filter into the rows, from row to row, and open and close folders. */
export function moveByKey(event: KeyboardEvent<HTMLElement>): void {
  const { currentTarget: tree, target: row } = event;
  if (!(row instanceof HTMLElement) || event.nativeEvent.isComposing) return;
  const isFilter = row.matches('input');
  if (!isFilter && !row.matches('.tree-row')) return;
  const isOpen = row.getAttribute('aria-expanded');
  const next = {
    ArrowDown: isFilter ? tree.querySelector(FIRST_ROW) : row.nextElementSibling,
    ArrowUp: row.previousElementSibling?.matches('.tree-row')
      ? row.previousElementSibling
      : tree.querySelector('input'),
  }[event.key];
  if (next instanceof HTMLElement) next.focus();
  else if (event.key === 'ArrowRight' && isOpen === 'false') row.click();
  else if (event.key === 'ArrowLeft' && isOpen === 'true') row.click();
  else return;
  event.preventDefault();
}

import type { KeyboardEvent } from 'react';

export const FIRST_ROW = '.tree-row';

/** The next row that way; notes between two rows are passed over. */
function rowBeside(row: Element, way: 'nextElementSibling' | 'previousElementSibling') {
  let next = row[way];
  while (next?.matches('p')) next = next[way];
  return next;
}

/** The arrows go from the filter into the rows, from row to row, and open and close folders. */
export function moveByKey(event: KeyboardEvent<HTMLElement>): void {
  const { currentTarget: tree, target: row } = event;
  if (!(row instanceof HTMLElement) || event.nativeEvent.isComposing) return;
  const isFilter = row.matches('input');
  if (!isFilter && !row.matches('.tree-row')) return;
  const isOpen = row.getAttribute('aria-expanded');
  const before = rowBeside(row, 'previousElementSibling');
  const next = {
    // Whoever has searched the texts wants what was found there, not the names above it.
    ArrowDown: isFilter
      ? (tree.querySelector('[data-hit]') ?? tree.querySelector(FIRST_ROW))
      : rowBeside(row, 'nextElementSibling'),
    ArrowUp: before?.matches('.tree-row') ? before : tree.querySelector('input'),
  }[event.key];
  if (next instanceof HTMLElement) next.focus();
  else if (event.key === 'ArrowRight' && isOpen === 'false') row.click();
  else if (event.key === 'ArrowLeft' && isOpen === 'true') row.click();
  else return;
  event.preventDefault();
}

import type { KeyboardEvent } from 'react';

/** The rows that stand in view or could be scrolled there. */
const rowsOf = (list: HTMLElement): readonly HTMLElement[] =>
  [...list.querySelectorAll<HTMLElement>('.side-row')].filter((row) => !row.closest('[inert]'));

/** What can be pressed in a row; the row itself comes first. */
const controlsOf = (row: HTMLElement): readonly HTMLElement[] =>
  row.matches('button') ? [row] : [...row.querySelectorAll<HTMLElement>('button')];

export const currentRow = (list: HTMLElement): HTMLElement | null | undefined =>
  list.querySelector<HTMLElement>('[aria-current="page"]') ??
  controlsOf(rowsOf(list)[0] ?? list)[0];

/** Up and down go from row to row; left and right fold a work, and lead to the buttons of a row. */
export function moveInList(event: KeyboardEvent<HTMLElement>): void {
  const { currentTarget: list, target, key, defaultPrevented } = event;
  if (defaultPrevented || !(target instanceof HTMLElement)) return;
  const rows = rowsOf(list);
  const row = target.closest<HTMLElement>('.side-row');
  const place = row ? rows.indexOf(row) : -1;
  const next = {
    ArrowDown: rows[place + 1],
    ArrowUp: rows[Math.max(0, place - 1)],
    Home: rows[0],
    End: rows.at(-1),
  }[key];
  if (next) controlsOf(next)[0]?.focus();
  else if (row && (key === 'ArrowRight' || key === 'ArrowLeft')) moveInRow(row, target, key);
  else return;
  event.preventDefault();
}

function moveInRow(row: HTMLElement, target: HTMLElement, key: 'ArrowRight' | 'ArrowLeft'): void {
  const controls = controlsOf(row);
  const place = controls.indexOf(target);
  const isOpen = target.getAttribute('aria-expanded');
  if (place === 0 && isOpen === (key === 'ArrowRight' ? 'false' : 'true')) target.click();
  else if (key === 'ArrowRight') controls[place + 1]?.focus();
  else if (place > 0) controls[place - 1]?.focus();
  else row.closest('.side-project')?.querySelector<HTMLElement>('.side-row button')?.focus();
}

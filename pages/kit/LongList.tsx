import { Fragment, type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import { useVisibleRows } from './useVisibleRows';

/** Until the first rows have been measured. */
const USUAL_HEIGHT = 32;

/** The rows of `wanted` that there are, in their order and each once. */
function drawnRows(count: number, wanted: readonly number[]): readonly number[] {
  const rows = new Set(wanted.filter((index) => index >= 0 && index < count));
  return [...rows].sort((a, b) => a - b);
}

const rowsIn = (list: HTMLElement) =>
  [...list.children].filter((child) => !child.hasAttribute('data-undrawn'));

/**
 * Thousands of rows of one height, somewhere in what scrolls. Only those in sight are drawn, and those
 * that the keyboard reaches from outside or from the row with the focus, which stays as well.
 */
export function LongList<Row>({
  rows,
  keyOf,
  kept,
  children: draw,
}: {
  readonly rows: readonly Row[];
  readonly keyOf: (row: Row) => string;
  /** The place of a row that is drawn wherever the list is scrolled to. */
  readonly kept: number;
  readonly children: (row: Row, index: number) => ReactNode;
}) {
  const list = useRef<HTMLDivElement>(null);
  const [rowHeight, setRowHeight] = useState(USUAL_HEIGHT);
  useLayoutEffect(() => {
    const [first, second] = list.current ? rowsIn(list.current) : [];
    if (!first || !second) return;
    const height = second.getBoundingClientRect().top - first.getBoundingClientRect().top;
    if (height > 0) setRowHeight(height);
  }, []);
  const { from, to } = useVisibleRows(list, rows.length, rowHeight);
  const [focusedKey, setFocusedKey] = useState<string>();
  const focused = rows.findIndex((row) => keyOf(row) === focusedKey);
  const drawn = drawnRows(rows.length, [
    ...Array.from({ length: to - from }, (_, index) => from + index),
    ...[0, kept, rows.length - 1],
    ...(focused < 0 ? [] : [focused - 1, focused, focused + 1]),
  ]);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: it only hears which of its rows has the focus.
    <div
      ref={list}
      onFocus={({ currentTarget, target }) => {
        const place = rowsIn(currentTarget).findIndex((row) => row.contains(target));
        const row = rows[drawn[place] ?? -1];
        if (row) setFocusedKey(keyOf(row));
      }}
    >
      {drawn.map((index, place) => {
        const row = rows[index] as Row;
        const undrawn = index - (drawn[place - 1] ?? -1) - 1;
        return (
          <Fragment key={keyOf(row)}>
            {undrawn > 0 && <div data-undrawn style={{ height: undrawn * rowHeight }} />}
            {draw(row, index)}
          </Fragment>
        );
      })}
    </div>
  );
}

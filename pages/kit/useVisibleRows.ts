import { useLayoutEffect, useState } from 'react';

/** The height of a row of the file tree, as `--tree-row-h` has it. */
const TREE_ROW_HEIGHT = 28;
const MORE = 6;

export interface VisibleRows {
  readonly from: number;
  readonly to: number;
  /** The room of the rows that are not drawn. */
  readonly above: number;
  readonly below: number;
}

/** What scrolls the rows: their list, or something around it. */
function viewOf(list: HTMLElement): HTMLElement {
  const { parentElement } = list;
  const scrolls = /auto|scroll/.test(getComputedStyle(list).overflowY);
  return scrolls || !parentElement ? list : viewOf(parentElement);
}

/** Of a folder of thousands of chapters only those in sight are drawn, and a few around them. */
export function useVisibleRows(
  list: { readonly current: HTMLElement | null },
  count: number,
  rowHeight = TREE_ROW_HEIGHT,
): VisibleRows {
  const [[from, to], setRange] = useState<readonly [number, number]>([0, 24]);
  useLayoutEffect(() => {
    const element = list.current;
    if (!element) return;
    const view = viewOf(element);
    const look = () => {
      // A list further down counts as if it began here: what stands above it may fold at any time.
      const hidden =
        view === element
          ? view.scrollTop
          : Math.max(0, view.getBoundingClientRect().top - element.getBoundingClientRect().top);
      // In steps, so that most scrolling draws nothing anew.
      const first = Math.floor(hidden / rowHeight / MORE) * MORE;
      const rows = Math.ceil(view.clientHeight / rowHeight / MORE) * MORE;
      const next = [Math.max(0, first - MORE), first + rows + 2 * MORE] as const;
      setRange((range) => (range[0] === next[0] && range[1] === next[1] ? range : next));
    };
    look();
    const resizing = new ResizeObserver(look);
    resizing.observe(view);
    view.addEventListener('scroll', look, { passive: true });
    return () => {
      resizing.disconnect();
      view.removeEventListener('scroll', look);
    };
  }, [list, rowHeight]);
  const start = Math.min(from, Math.max(0, count - 1));
  const end = Math.min(to, count);
  return { from: start, to: end, above: start * rowHeight, below: (count - end) * rowHeight };
}

import { type KeyboardEvent, type PointerEvent, useRef, useState } from 'react';
import { followPointer } from '../kit/followPointer';

/** How far the pointer moves before a press becomes a drag. */
const DRAG_START = 4;

interface Sorting {
  readonly id: string;
  /** Where the tab would land now, as an index of the list. */
  readonly target: number;
  /** How far it is from its place; by keyboard it moves from slot to slot. */
  readonly distance: number;
  readonly boxes: readonly DOMRect[];
  readonly isByKeyboard: boolean;
}

const middle = ({ left, width }: DOMRect): number => left + width / 2;

/** The slot whose middle is nearest to that of the tab on the move. */
function nearestSlot(boxes: readonly DOMRect[], x: number): number {
  const distances = boxes.map((box) => Math.abs(middle(box) - x));
  return distances.indexOf(Math.min(...distances));
}

export interface TabSorting {
  /** How far a tab stands from its place while another one is on the move. */
  readonly shiftOf: (id: string) => number;
  readonly sortedId: string | undefined;
  /** Said aloud while a tab moves by keyboard. */
  readonly announcement: string;
  readonly onPointerDown: (id: string, event: PointerEvent<HTMLElement>) => void;
  readonly onKeyDown: (id: string, event: KeyboardEvent) => void;
  /** Ends a move by keyboard where it began, as when the focus goes elsewhere. */
  readonly cancel: () => void;
}

/**
 * Lets the author put tabs in order: with the pointer, or with the blank key, which takes a tab and
 * puts it down, and the arrows in between.
 * @param ids of the tabs, in the order of the strip's children
 */
export function useTabSorting(
  ids: readonly string[],
  strip: { readonly current: HTMLElement | null },
  onMove: (id: string, targetId: string, position: 'before' | 'after') => void,
): TabSorting {
  const [sorting, setSorting] = useState<Sorting>();
  const [announcement, setAnnouncement] = useState('');
  // A drag also ends outside of React's sight: what it sees must be the latest.
  const latest = useRef<Sorting>(undefined);
  const change = (next: Sorting | undefined) => {
    latest.current = next;
    setSorting(next);
  };
  const boxesOf = () =>
    Array.from(strip.current?.children ?? [], (child) => child.getBoundingClientRect());

  const drop = () => {
    const { id, target } = latest.current ?? {};
    change(undefined);
    const from = ids.indexOf(id ?? '');
    const targetId = ids[target ?? from];
    if (id && targetId && targetId !== id) {
      onMove(id, targetId, from < (target ?? from) ? 'after' : 'before');
    }
  };

  const onPointerDown: TabSorting['onPointerDown'] = (id, event) => {
    if (event.button !== 0) return;
    const startX = event.clientX;
    const boxes = boxesOf();
    const start = boxes[ids.indexOf(id)];
    if (!start) return;
    const move = ({ clientX }: globalThis.PointerEvent) => {
      const distance = clientX - startX;
      if (!latest.current && Math.abs(distance) < DRAG_START) return;
      const target = nearestSlot(boxes, middle(start) + distance);
      change({ id, target, distance, boxes, isByKeyboard: false });
    };
    followPointer(move, (hasLetGo) => {
      if (!hasLetGo) change(undefined);
      if (!latest.current) return;
      // The click that comes with letting go belongs to the drag.
      const dropping = new AbortController();
      const swallow = (click: MouseEvent) => click.stopPropagation();
      window.addEventListener('click', swallow, { capture: true, signal: dropping.signal });
      setTimeout(() => {
        dropping.abort();
        drop();
      });
    });
  };

  const moveTo = (id: string, target: number, boxes: readonly DOMRect[]) => {
    const [from, to] = [boxes[ids.indexOf(id)], boxes[target]];
    if (!from || !to) return;
    change({ id, target, boxes, distance: middle(to) - middle(from), isByKeyboard: true });
    setAnnouncement(`第 ${target + 1} 位，共 ${ids.length} 位`);
  };

  const onKeyDown: TabSorting['onKeyDown'] = (id, event) => {
    const current = latest.current;
    if (!current) {
      if (event.key !== ' ') return;
      event.preventDefault();
      moveTo(id, ids.indexOf(id), boxesOf());
      setAnnouncement('已拿起标签页，用左右方向键移动，按空格键放下，按 Esc 键取消。');
      return;
    }
    const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
    event.preventDefault();
    event.stopPropagation();
    if (step) moveTo(id, current.target + step, current.boxes);
    if (event.key === ' ' || event.key === 'Enter') {
      drop();
      setAnnouncement('已放下标签页。');
    }
    if (event.key === 'Escape') cancel();
  };

  const cancel = () => {
    if (!latest.current?.isByKeyboard) return;
    change(undefined);
    setAnnouncement('已取消移动。');
  };

  const shiftOf = (id: string) => {
    if (!sorting) return 0;
    if (id === sorting.id) return sorting.distance;
    const [index, from] = [ids.indexOf(id), ids.indexOf(sorting.id)];
    const width = (sorting.boxes[from]?.width ?? 0) + 2;
    if (from < index && index <= sorting.target) return -width;
    if (sorting.target <= index && index < from) return width;
    return 0;
  };

  return { shiftOf, sortedId: sorting?.id, announcement, onPointerDown, onKeyDown, cancel };
}

import { type DragEvent, type KeyboardEvent, useState } from 'react';

const STEPS = new Map([
  ['ArrowUp', -1],
  ['ArrowDown', 1],
]);

/** The row before or behind the one in which a control stands. */
function neighbourOf(control: Element, step: number): Element | null | undefined {
  const row = control.closest('[draggable]');
  return step < 0 ? row?.previousElementSibling : row?.nextElementSibling;
}

/**
 * Lets the author put the rows of a list in order: with the pointer, or with Alt and the arrow keys. The
 * arrow keys alone go from row to row.
 */
export function useOrdering(
  ids: readonly string[],
  onMove: (moved: string, target: string) => void,
) {
  const [dragged, setDragged] = useState<string | null>(null);
  return (id: string) => ({
    isDragged: dragged === id,
    dragging: {
      draggable: true,
      onDragStart({ dataTransfer }: DragEvent) {
        dataTransfer.effectAllowed = 'move';
        dataTransfer.setData('text/plain', id);
        setDragged(id);
      },
      onDragOver(event: DragEvent) {
        if (dragged === null || dragged === id) return;
        event.preventDefault();
        event.dataTransfer.dropEffect = 'move';
      },
      onDrop(event: DragEvent) {
        event.preventDefault();
        if (dragged !== null && dragged !== id) onMove(dragged, id);
        setDragged(null);
      },
      onDragEnd: () => setDragged(null),
    },
    onKeyDown(event: KeyboardEvent) {
      const step = STEPS.get(event.key);
      if (!step) return;
      event.preventDefault();
      const target = ids[ids.indexOf(id) + step];
      if (target === undefined) return;
      if (event.altKey) onMove(id, target);
      else neighbourOf(event.currentTarget, step)?.querySelector('button')?.focus();
    },
  });
}

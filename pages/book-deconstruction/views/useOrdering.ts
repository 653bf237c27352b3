import { type DragEvent, type KeyboardEvent, useState } from 'react';

const STEPS = new Map([
  ['ArrowUp', -1],
  ['ArrowDown', 1],
]);

/** Lets the author put the rows of a list in order: with the pointer, or with Alt and the arrow keys. */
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
      const step = event.altKey && STEPS.get(event.key);
      if (!step) return;
      event.preventDefault();
      const target = ids[ids.indexOf(id) + step];
      if (target !== undefined) onMove(id, target);
    },
  });
}

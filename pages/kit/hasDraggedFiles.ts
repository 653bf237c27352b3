import type { DragEvent } from 'react';

/** Whether what is being dragged are files, from the desktop or another program. */
export const hasDraggedFiles = ({ dataTransfer }: DragEvent) =>
  dataTransfer.types.includes('Files');

let isByPointer = false;

document.addEventListener('pointerdown', () => (isByPointer = true), true);
document.addEventListener('keydown', () => (isByPointer = false), true);

/** Whether the author pressed something last by mouse, pen or finger, and no key since. */
export const wasPointerLast = (): boolean => isByPointer;

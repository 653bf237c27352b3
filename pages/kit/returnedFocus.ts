import { useRef } from 'react';

interface Place {
  readonly element: Element | null;
  /** Where the caret stood. Fields remember that themselves, editable documents do not. */
  readonly range: Range | undefined;
}

function currentPlace(): Place {
  const selection = getSelection();
  const range = selection?.rangeCount ? selection.getRangeAt(0).cloneRange() : undefined;
  return { element: document.activeElement, range };
}

function returnTo({ element, range }: Place): void {
  if (element instanceof SVGElement) element.focus();
  if (!(element instanceof HTMLElement)) return;
  element.focus();
  if (!range || !element.isContentEditable) return;
  const selection = getSelection();
  selection?.removeAllRanges();
  selection?.addRange(range);
}

/** What a dialog or menu does with the focus when it closes: it goes back to where it was. */
export function useReturnedFocus(isOpen: boolean): (event: Event) => void {
  const before = useRef<Place>(undefined);
  const wasOpen = useRef(false);
  if (isOpen !== wasOpen.current) {
    wasOpen.current = isOpen;
    // Here and not in an effect: a field with autofocus takes the focus before any effect runs.
    if (isOpen) before.current = currentPlace();
  }
  return (event) => {
    event.preventDefault();
    if (before.current) returnTo(before.current);
  };
}

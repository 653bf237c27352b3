import { useRef } from 'react';

interface Place {
  readonly element: Element | null;
  /** What stands around it, nearest first, in the same dialog: the element may be what the next one deletes. */
  readonly around: readonly Element[];
  /** In a dialog, the place from which that one was opened: it may be gone first. */
  readonly outer: Place | undefined;
  /** Where the caret stood. Fields remember that themselves, editable documents do not. */
  readonly range: Range | undefined;
}

const DIALOG = '[role="dialog"]';
const FOCUSABLE = 'button:enabled, input:enabled, textarea:enabled, [href], [tabindex]';

function elementsAround(element: Element | null): readonly Element[] {
  const around: Element[] = [];
  for (let at = element; at && !at.matches(`${DIALOG}, body`); at = at.parentElement) {
    for (const one of [at.nextElementSibling, at.previousElementSibling]) if (one) around.push(one);
  }
  return around;
}

let latest: Place | undefined;
/** Those that have got the focus back. */
const returned = new WeakSet<Place>();

function currentPlace(): Place {
  const selection = getSelection();
  const range = selection?.rangeCount ? selection.getRangeAt(0).cloneRange() : undefined;
  const element = document.activeElement;
  // A button that is busy lets go of the focus, and a dialog that has just closed is about to return it.
  const isOnItsWay = latest !== undefined && !returned.has(latest);
  const hasNone =
    element === document.body && (isOnItsWay || document.querySelector(DIALOG) !== null);
  const outer = hasNone || element?.closest(DIALOG) ? latest : undefined;
  latest = { element, around: elementsAround(element), outer, range };
  return latest;
}

/** Answers whether there was anything that takes the focus. */
function returnNear(around: readonly Element[]): boolean {
  for (const one of around) {
    const next = one.matches(FOCUSABLE) ? one : one.querySelector(FOCUSABLE);
    if (!one.isConnected || !(next instanceof HTMLElement)) continue;
    next.focus();
    if (document.activeElement === next) return true;
  }
  return false;
}

function returnTo(place: Place): void {
  const { element, around, outer, range } = place;
  const isGone = !element?.isConnected || element === document.body;
  // Where the dialog led to, such as the composer, somebody may be writing already.
  if (isGone && document.activeElement !== document.body) return;
  if (isGone && !returnNear(around) && outer) returnTo(outer);
  if (isGone) return;
  // The page may only hear now what the dialog has done, and take the element away with the focus.
  const goOn = () => setTimeout(() => !element?.isConnected && returnTo(place));
  element?.addEventListener('blur', goOn, { once: true });
  if (element instanceof SVGElement) element.focus();
  if (!(element instanceof HTMLElement)) return;
  // A document is taller than its view, which would go to where it begins.
  element.focus({ preventScroll: true });
  if (!range || !element.isContentEditable) return;
  // Another text may stand there by now.
  if (!element.contains(range.commonAncestorContainer)) return;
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
    if (!before.current) return;
    returned.add(before.current);
    returnTo(before.current);
  };
}

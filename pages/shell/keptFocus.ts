import { wasPointerLast } from '../kit/lastPress';
import { isDialogOpen } from '../stores/isDialogOpen';

/** Marks a control that takes the focus when the one that had it has gone with its view. */
export const LANDING = { 'data-landing': '' };

const MARKED = '[data-landing]';
const TEXT = 'textarea, [contenteditable]';
const CONTROLS = 'button:enabled, input:enabled, a[href], [tabindex="0"]';

const isEnabled = (element: Element): element is HTMLElement =>
  element instanceof HTMLElement && !element.matches(':disabled');

function withSurroundings(element: Element): readonly Element[] {
  const { parentElement } = element;
  return parentElement ? [element, ...withSurroundings(parentElement)] : [element];
}

/** The nearest control to what was there; where a whole view has changed, the last one that is marked. */
function landingIn(places: readonly Element[]): HTMLElement | undefined {
  for (const place of places.filter(({ isConnected }) => isConnected)) {
    const inSight = (selector: string) =>
      [...place.querySelectorAll<HTMLElement>(selector)].filter((one) => !one.closest('[inert]'));
    const landing = place.matches(CONTROLS)
      ? (place as HTMLElement)
      : (inSight(MARKED).at(-1) ?? inSight(CONTROLS)[0]);
    if (landing) return landing;
  }
  return undefined;
}

/**
 * Keeps the focus of those who work by keyboard: a control that is pressed often leaves with the view in
 * which it stood, or can do nothing until its work has ended.
 */
export function keepFocus(): void {
  let places: readonly Element[] = [];
  let inDialog: Element | undefined;
  const restore = (changes: readonly MutationRecord[]) => {
    if (document.activeElement !== document.body) return;
    const [control] = isDialogOpen() ? [inDialog] : places;
    // Whoever wrote there is still typing: a blank or an Enter would press what has the focus next.
    if (!control || (!control.isConnected && control.matches(TEXT))) return;
    // The Tab key also leaves the page by itself, behind its last control.
    const isChanged = changes.some(
      ({ type, target }) => type === 'attributes' && target === control,
    );
    if (isChanged && isEnabled(control)) control.focus();
    else if (!control.isConnected && !isDialogOpen()) landingIn(places)?.focus();
  };
  // Only while nothing has the focus: the pages change all the time.
  const changes = new MutationObserver(restore);
  document.addEventListener('focusin', ({ target }) => {
    changes.disconnect();
    if (!(target instanceof Element)) return;
    if (target.closest('.dialog')) inDialog = target;
    else places = withSurroundings(target);
  });
  document.addEventListener('focusout', ({ relatedTarget }) => {
    // Whoever points at something else lets go of what had the focus.
    if (relatedTarget || wasPointerLast()) return;
    changes.observe(document.body, {
      childList: true,
      subtree: true,
      attributeFilter: ['disabled'],
    });
  });
}

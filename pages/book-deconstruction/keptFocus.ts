import { useEffect } from 'react';
import { isDialogOpen } from '../stores/isDialogOpen';

/** Marks a control that takes the focus when the one that had it has gone with its view. */
export const LANDING = { 'data-landing': '' };

const MARKED = '[data-landing]';
const CONTROLS = 'button:enabled, input:enabled, a[href], [tabindex="0"]';

const isEnabled = (element: Element): element is HTMLElement =>
  element instanceof HTMLElement && !element.matches(':disabled');

function withSurroundings(element: Element): readonly Element[] {
  const { parentElement } = element;
  return parentElement ? [element, ...withSurroundings(parentElement)] : [element];
}

/** The nearest control to what was there; where a whole view has changed, the last one that is marked. */
function landingIn(places: readonly Element[]): HTMLElement | null | undefined {
  const left = places.filter(({ isConnected }) => isConnected);
  const place = left.find((around) => around.matches(CONTROLS) || around.querySelector(CONTROLS));
  if (place?.matches(CONTROLS)) return place as HTMLElement;
  return place?.querySelector(MARKED)
    ? [...document.querySelectorAll<HTMLElement>(MARKED)].at(-1)
    : place?.querySelector<HTMLElement>(CONTROLS);
}

/**
 * Keeps the focus of those who work by keyboard: a control that is pressed often leaves with the view in
 * which it stood, or can do nothing until its work has ended.
 */
export function useKeptFocus(): void {
  useEffect(() => {
    let places: readonly Element[] = [];
    let inDialog: Element | undefined;
    let isByKey = false;
    const listening = new AbortController();
    const options = { capture: true, signal: listening.signal };
    const remember = ({ target }: FocusEvent) => {
      if (!(target instanceof Element)) return;
      if (target.closest('.dialog')) inDialog = target;
      else places = withSurroundings(target);
    };
    const restore = (changes: readonly MutationRecord[]) => {
      if (!isByKey || document.activeElement !== document.body) return;
      const [control] = isDialogOpen() ? [inDialog] : places;
      if (!control) return;
      // The Tab key also leaves the page by itself, behind its last control.
      const isChanged = changes.some(
        ({ type, target }) => type === 'attributes' && target === control,
      );
      if (isChanged && isEnabled(control)) control.focus();
      else if (!control.isConnected && !isDialogOpen()) landingIn(places)?.focus();
    };
    document.addEventListener('focusin', remember, options);
    document.addEventListener('keydown', () => (isByKey = true), options);
    document.addEventListener(
      'pointerdown',
      () => {
        isByKey = false;
        // Whoever points at nothing lets go of what had the focus.
        places = [];
      },
      options,
    );
    const changes = new MutationObserver(restore);
    const attributeFilter = ['disabled'];
    changes.observe(document.body, { childList: true, subtree: true, attributeFilter });
    return () => {
      listening.abort();
      changes.disconnect();
    };
  }, []);
}

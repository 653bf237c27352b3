import { type RefObject, useEffect, useRef } from 'react';

/**
 * What lies over the page and yet belongs to the tree, or to no place at all. What is said of the document
 * stands beside the tree, and would move away from under the mouse.
 */
const ELSEWHERE =
  '.file-chips, [data-tree-switch], [data-project-folder-toggle], [role="dialog"], [role="menu"], .scrim, .toasts';

/**
 * A press beside the tree hides it. While a row's menu is open, a press only closes the menu: what is
 * answered says whether one is.
 */
export function useHidingByPress(
  own: RefObject<HTMLElement | null>,
  isVisible: boolean,
  onHide: () => void,
) {
  const isMenuOpen = useRef(false);
  useEffect(() => {
    if (!isVisible) return;
    const press = ({ target }: PointerEvent) => {
      const isElsewhere = target instanceof Element && target.closest(ELSEWHERE) !== null;
      const isInside = target instanceof Node && own.current?.contains(target);
      if (!isMenuOpen.current && !isInside && !isElsewhere) onHide();
    };
    window.addEventListener('pointerdown', press, { capture: true });
    return () => window.removeEventListener('pointerdown', press, { capture: true });
  }, [own, isVisible, onHide]);
  return isMenuOpen;
}

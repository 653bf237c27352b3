import { type RefObject, useEffect } from 'react';

/**
 * A document takes the room of the tree a moment after the press that hid it. Its lines break anew, and
 * the one in the middle of the view stays there.
 */
export function useSteadyText(viewer: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const element = viewer.current;
    let middle: { readonly range: Range; readonly top: number } | undefined;
    const isText = ({ target, propertyName }: TransitionEvent) =>
      target instanceof Element && target.matches('.prose') && propertyName.startsWith('margin');
    const begin = (event: TransitionEvent) => {
      const scroller = element?.querySelector('.file-scroll');
      if (!isText(event) || !scroller || scroller.scrollTop === 0) return;
      const text = (event.target as Element).getBoundingClientRect();
      const view = scroller.getBoundingClientRect();
      // The tree may already stand over the end of the lines.
      const range = document.caretRangeFromPoint(text.left + 40, view.top + view.height / 2);
      middle = range ? { range, top: range.getBoundingClientRect().top } : undefined;
    };
    const end = (event: TransitionEvent) => {
      const scroller = element?.querySelector('.file-scroll');
      if (!isText(event) || !scroller || !middle) return;
      scroller.scrollTop += middle.range.getBoundingClientRect().top - middle.top;
      middle = undefined;
    };
    element?.addEventListener('transitionrun', begin);
    element?.addEventListener('transitionend', end);
    return () => {
      element?.removeEventListener('transitionrun', begin);
      element?.removeEventListener('transitionend', end);
    };
  }, [viewer]);
}

import { type FocusEvent, type KeyboardEvent, useRef } from 'react';

/**
 * Makes a long list one stop on the way of the Tab key. Its rows bear `tabIndex={-1}`; the list, which
 * comes first, hands the focus on to the row that had it last, or to the one that `first` finds.
 */
export function useOneStop(first: (list: HTMLElement) => HTMLElement | null | undefined) {
  const last = useRef<HTMLElement>(undefined);
  return {
    tabIndex: 0,
    onFocus({ currentTarget: list, target }: FocusEvent<HTMLElement>) {
      if (target !== list) last.current = target;
      // A click beside the rows means none of them.
      else if (list.matches(':focus-visible')) enter(list);
    },
    /** Takes the list itself out of the way back. */
    leaveBackwards({ key, shiftKey, currentTarget: list }: KeyboardEvent<HTMLElement>) {
      if (key !== 'Tab' || !shiftKey) return;
      list.tabIndex = -1;
      setTimeout(() => {
        list.tabIndex = 0;
      });
    },
  };

  function enter(list: HTMLElement): void {
    const row = last.current && list.contains(last.current) ? last.current : first(list);
    row?.focus();
    // A row can hide what had the focus last, such as its buttons.
    if (document.activeElement === list) first(list)?.focus();
  }
}

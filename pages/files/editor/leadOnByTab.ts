import { Plugin } from '@milkdown/kit/prose/state';
import { $prose } from '@milkdown/kit/utils';

/**
 * In a text that is written in, Tab types blanks. Whoever comes by Tab is on the way to something else:
 * it leads on, until something was clicked or typed here.
 */
export const leadOnByTab = $prose(() => {
  let isPassing = false;
  /** Whether the key that is down now was pressed where the focus is. */
  let isOwnKey = false;
  const arrive = () => {
    isPassing = false;
    isOwnKey = false;
  };
  const press = (event: KeyboardEvent) => {
    if (event.key !== 'Tab') return;
    if (!event.repeat) isOwnKey = true;
    else if (!isOwnKey) isPassing = true;
    // The browser alone shall see it: it moves the focus.
    if (isPassing) event.stopPropagation();
  };
  const release = ({ key, altKey }: KeyboardEvent) => {
    if (key !== 'Tab' || altKey) return;
    if (!isOwnKey) isPassing = true;
    isOwnKey = false;
  };
  return new Plugin({
    view({ dom }) {
      // Code and tables in the text have fields of their own, which would take the key first.
      dom.addEventListener('focusin', arrive, true);
      dom.addEventListener('mousedown', arrive, true);
      dom.addEventListener('keydown', press, true);
      dom.addEventListener('keyup', release, true);
      return {
        update({ state }, before) {
          if (state.doc !== before.doc) isPassing = false;
        },
      };
    },
  });
});

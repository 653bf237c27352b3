import { keepComposers } from './keptComposers';
import { keepRefused } from './keptDrafts';
import { keepOpenDrafts } from './saveDocument';

/** With the moment that the host takes to write, a crash costs no more than two seconds. */
const EVERY_MS = 1000;

/** Lets the host keep whatever the author types, as long as the page lives and when it ends. */
export function keepWordsWhileTyping(): () => void {
  const keep = () => {
    void keepRefused();
    void keepOpenDrafts();
    void keepComposers();
  };
  const timer = setInterval(keep, EVERY_MS);
  // Not every shell hears a page that is gone already.
  const ends = ['beforeunload', 'pagehide'];
  for (const end of ends) window.addEventListener(end, keep);
  return () => {
    clearInterval(timer);
    for (const end of ends) window.removeEventListener(end, keep);
    // Also when the pages break down: their last words are in the stores still.
    keep();
  };
}

import { isDialogOpen } from '../kit/isDialogOpen';

const PAUSE_MS = 3000;
const LOOK_EVERY_MS = 500;

let lastTyped = 0;
document.addEventListener(
  'keydown',
  () => {
    lastTyped = Date.now();
  },
  true,
);

const isTyping = () => Date.now() - lastTyped < PAUSE_MS;

/**
 * Calls back once the author pauses: a dialog that opens under their hands takes their next words,
 * and closes unread with the next Enter. Answers how to give up waiting.
 */
export function atTypingPause(callback: () => void): () => void {
  return waitWhile(isTyping, callback);
}

/** The same, and no dialog is open. */
export function atQuietMoment(callback: () => void): () => void {
  return waitWhile(() => isTyping() || isDialogOpen(), callback);
}

function waitWhile(isBusy: () => boolean, callback: () => void): () => void {
  let timer: ReturnType<typeof setTimeout>;
  const look = () => {
    if (isBusy()) timer = setTimeout(look, LOOK_EVERY_MS);
    else callback();
  };
  look();
  return () => clearTimeout(timer);
}

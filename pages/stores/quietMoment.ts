import { useLayoutEffect, useState } from 'react';
import { isDialogOpen } from './isDialogOpen';

const PAUSE_MS = 3000;
const LOOK_EVERY_MS = 500;

let last = { at: 0, field: null as EventTarget | null, isComposing: false };

// Dictation, the emoji panel and the like put in text without any key.
for (const type of ['keydown', 'beforeinput', 'compositionstart', 'compositionend']) {
  const note = ({ target }: Event) => {
    const isComposing = type === 'compositionstart' || (last.isComposing && !type.endsWith('end'));
    last = { at: Date.now(), field: target, isComposing };
  };
  // Tests of the stores have no page.
  globalThis.document?.addEventListener(type, note, true);
}

/** Which typing counts; without any of these, all of it. */
export interface Typing {
  /** Only what was typed after this time. */
  readonly since?: number;
  /** Only what was typed into an element that this selects, or that stands in one. */
  readonly within?: string;
}

function isTyping({ since = 0, within }: Typing): boolean {
  const { at, field, isComposing } = last;
  if (at <= since) return false;
  if (within && !(field instanceof Element && field.isConnected && field.closest(within))) {
    return false;
  }
  // Whoever chooses among the words of an input method may take their time.
  return Date.now() - at < PAUSE_MS || (isComposing && field === document.activeElement);
}

/**
 * Calls back once the author pauses: a dialog that opens under their hands takes their next words,
 * and closes unread with the next Enter. Answers how to give up waiting.
 */
export function atTypingPause(callback: () => void, typing: Typing = {}): () => void {
  return waitWhile(() => isTyping(typing), callback);
}

/** The same, and no dialog is open. */
export function atQuietMoment(callback: () => void): () => void {
  return waitWhile(() => isTyping({}) || isDialogOpen(), callback);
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

/**
 * Whether something that is to open may be open: at once where the author asks for it, else from their
 * next pause on, until something else or nothing is to open.
 */
export function useOpening(wanted: unknown, isAsked: boolean, typing: Typing = {}): boolean {
  const [opened, setOpened] = useState<unknown>();
  if ((isAsked || !wanted) && opened !== wanted) setOpened(wanted);
  const isWaiting = Boolean(wanted) && opened !== wanted;
  const { since, within } = typing;
  useLayoutEffect(() => {
    if (isWaiting) return atTypingPause(() => setOpened(wanted), { since, within });
  }, [isWaiting, wanted, since, within]);
  return Boolean(wanted) && !isWaiting;
}

import type { EditorLook } from './editorMenus';
import { type EditorOwner, openRichEditor, type RichEditor } from './richEditor';

/** What the page around an editor says now. */
interface Owner {
  readonly current: EditorOwner;
}

/** An editor with all that its author did in it, in a page or between two. */
interface Desk {
  readonly place: HTMLElement;
  readonly opening: Promise<RichEditor>;
  readonly giveTo: (owner: Owner) => void;
}

/** So many chapters can be looked at in between before the steps in the first one are forgotten. */
const MOST_LEFT = 8;

/** The editors of documents that were left, the latest last. */
const left = new Map<string, Desk>();

function openDesk(first: Owner, look: EditorLook): Desk {
  let owner = first;
  const place = document.createElement('div');
  const opening = openRichEditor(place, () => owner.current, look);
  const giveTo = (next: Owner) => {
    owner = next;
  };
  return { place, opening, giveTo };
}

/**
 * The editor of a document. Whoever comes back from another page finds it as it was: what was deleted
 * by mistake and saved since can still be undone.
 */
export function takeDesk(key: string, owner: Owner, look: EditorLook): Desk {
  const desk = left.get(key);
  if (!desk) return openDesk(owner, look);
  left.delete(key);
  desk.giveTo(owner);
  return desk;
}

export function leaveDesk(key: string, desk: Desk): void {
  desk.place.remove();
  left.set(key, desk);
  // What could not be opened is tried anew.
  desk.opening.catch(() => left.delete(key));
  for (const [oldest, { opening }] of left) {
    if (left.size <= MOST_LEFT) break;
    left.delete(oldest);
    opening.then((opened) => opened.destroy()).catch(() => {});
  }
}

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
  readonly page: { owner: Owner };
}

/** So many chapters can be looked at in between before the steps in the first one are forgotten. */
const MOST_LEFT = 8;

/** The editors of documents that were left, the latest last. */
const left = new Map<string, Desk>();

function openDesk(owner: Owner, look: EditorLook): Desk {
  const place = document.createElement('div');
  const page = { owner };
  return { place, page, opening: openRichEditor(place, () => page.owner.current, look) };
}

/**
 * The editor of a document. Whoever comes back from another page finds it as it was: what was deleted
 * by mistake and saved since can still be undone.
 */
export function takeDesk(key: string, owner: Owner, look: EditorLook): Desk {
  const desk = left.get(key);
  if (!desk) return openDesk(owner, look);
  left.delete(key);
  desk.page.owner = owner;
  // The author types on where they stood, and not into the switch that brought them back.
  const isAtSwitch = document.querySelector('.file-bar :focus');
  if (isAtSwitch) desk.opening.then((opened) => opened.focus()).catch(() => {});
  return desk;
}

export function leaveDesk(key: string, desk: Desk): void {
  desk.place.remove();
  left.set(key, desk);
  // What could not be opened is tried anew.
  desk.opening.catch(() => left.delete(key));
  const [oldest] = left;
  if (!oldest || left.size <= MOST_LEFT) return;
  left.delete(oldest[0]);
  oldest[1].opening.then((opened) => opened.destroy()).catch(() => {});
}

/**
 * Follows the pointer from a press on, also over a web page, which would keep its moves and its end for itself.
 * @param end hears whether the author has let go; the system may take the pointer away as well
 * @returns what stops following it
 */
export function followPointer(
  move: (event: PointerEvent) => void,
  end: (hasLetGo: boolean) => void,
): () => void {
  const following = new AbortController();
  const { signal } = following;
  const { classList } = document.documentElement;
  const stop = () => {
    following.abort();
    classList.remove('is-dragging');
  };
  const finish = ({ type }: PointerEvent) => {
    stop();
    end(type === 'pointerup');
  };
  classList.add('is-dragging');
  window.addEventListener('pointermove', move, { signal });
  window.addEventListener('pointerup', finish, { signal });
  window.addEventListener('pointercancel', finish, { signal });
  return stop;
}

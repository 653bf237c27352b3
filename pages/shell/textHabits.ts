import { rowClass } from '../reading/rowClass';

const FIELD = '[contenteditable], textarea, input';

/** The browser moves what is dragged. A passage that is shown to the agent stays in its chapter. */
function keepDraggedWords(): void {
  let field: Element | null | undefined;
  const fieldOf = ({ target }: Event) => (target as Element).closest?.(FIELD);
  const note = (event: DragEvent) => {
    field = fieldOf(event);
  };
  const keep = (event: InputEvent) => {
    if (event.inputType === 'deleteByDrag' && fieldOf(event) !== field) event.preventDefault();
  };
  document.addEventListener('drop', note, true);
  document.addEventListener('beforeinput', keep, true);
}

/** The browser measures what is pasted as it comes, before any page has seen it. */
function expectLongRows(): void {
  const expect = ({ target, clipboardData }: ClipboardEvent) => {
    const row = rowClass(clipboardData?.getData('text/plain') ?? '');
    if (row) (target as Element).closest(FIELD)?.classList.add(row);
  };
  document.addEventListener('paste', expect, true);
}

/**
 * "Select all" means the text that was clicked last. The browser takes the whole window, and a copied chapter would
 * bring the names of the author's other works to its readers.
 */
function selectWithinText(): void {
  let place: Node | null | undefined;
  // A click into what is selected leaves no selection.
  document.addEventListener('pointerdown', () => {
    place = getSelection()?.anchorNode ?? place;
  });
  document.addEventListener('selectstart', (event) => {
    const node = getSelection()?.anchorNode ?? place;
    const element = node instanceof Element ? node : node?.parentElement;
    const text = element?.closest('.msg-text, article');
    if (event.target !== document.body || !text?.isConnected) return;
    event.preventDefault();
    getSelection()?.selectAllChildren(text);
  });
  // Three clicks reach up to the next paragraph, and a sentence copied out of a quote would come as one.
  document.addEventListener('click', ({ detail, target }) => {
    const paragraph = detail === 3 && (target as Element).closest('article p');
    if (paragraph && !paragraph.contains(getSelection()?.focusNode ?? paragraph))
      getSelection()?.extend(paragraph, paragraph.childNodes.length);
  });
}

/** What a browser does with texts by itself, and no author expects of a place to write. */
export function breakTextHabits(): void {
  keepDraggedWords();
  expectLongRows();
  selectWithinText();
}

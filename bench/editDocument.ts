export type Action = 'letter' | 'Enter' | 'Backspace';

interface Edit {
  readonly text: string;
  readonly action: Action;
  /** Where in the document, from 0 to 1. Backspace is pressed at the beginning of the block there. */
  readonly place: number;
}

interface Edited {
  readonly edited: string;
  readonly undone: string;
}

/**
 * Runs in the page of the editor: opens a text, edits it at one place, and undoes that. Nothing comes
 * of a document without words.
 */
export async function editDocument({
  text: source,
  action,
  place,
}: Edit): Promise<Edited | undefined> {
  const settled = () => new Promise((resolve) => setTimeout(resolve, 5));
  editorPage.give('。');
  editorPage.give(source);
  const editor = document.querySelector<HTMLElement>('.ProseMirror') as HTMLElement;
  editor.focus();
  await settled();

  const notTyped = '[contenteditable="false"], .cm-editor, [data-type="html"], pre[data-type]';
  const walker = document.createTreeWalker(editor, NodeFilter.SHOW_TEXT);
  const texts: Text[] = [];
  while (walker.nextNode()) {
    const text = walker.currentNode as Text;
    if (text.data.trim() && !text.parentElement?.closest(notTyped)) texts.push(text);
  }
  let rest = Math.floor(place * texts.reduce((sum, { length }) => sum + length, 0));
  let text = texts.find(({ length }) => {
    rest -= length;
    return rest < 0;
  });
  if (!text) return undefined;
  let at = rest + text.length;
  // Not between the two halves of one letter.
  if (/[\uDC00-\uDFFF]/.test(text.data[at] ?? '')) at -= 1;
  if (action === 'Backspace') {
    const block = [...editor.children].find((child) => child.contains(text as Text));
    text = texts.find((one) => block?.contains(one)) ?? text;
    at = 0;
  }
  getSelection()?.collapse(text, at);
  await settled();
  await settled();

  const press = (key: string, keyCode: number, ctrlKey = false) =>
    editor.dispatchEvent(
      new KeyboardEvent('keydown', { key, keyCode, ctrlKey, bubbles: true, cancelable: true }),
    );
  if (action === 'letter') document.execCommand('insertText', false, '龘');
  else if (action === 'Enter') press(action, 13);
  // Within a block the page deletes by itself.
  else if (press(action, 8)) document.execCommand('delete');
  await settled();
  const edited = editorPage.text();
  let undone = edited;
  // What the kit adds to an edit, such as a last line to type in, can be a step of its own.
  for (let steps = 0; steps < 3 && undone !== source; steps += 1) {
    press('z', 90, true);
    undone = editorPage.text();
  }
  return { edited, undone };
}

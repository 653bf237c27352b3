import { changeBetween } from '../../shared/joinTexts';
import { goesOnAs, lastSaved } from '../stores/documents/saveDraft';
import { isSameDocument, type OpenFile } from '../stores/rightPanelTabs';
import { editableText } from './editor/sourceForm';
import { replaceText } from './replaceText';

/** A text as it stood in a file, and the document that it was of. */
export interface TextOfFile {
  readonly text: string;
  readonly file: OpenFile;
}

/** So much has to go from a text before it is kept: a sentence, not the slips of every line. */
const LEAST_LOSS = 20;
const MOST_STEPS = 5;

/** By document, the texts from which the author took much away, the latest last. */
const steps = new Map<string, readonly TextOfFile[]>();

/** With its text area the browser forgets every step in it. Those that took much away are kept here. */
export function noteStep(document: string, before: TextOfFile, now: string): void {
  const { head, tail } = changeBetween(before.text, now);
  if (before.text.length - head - tail < LEAST_LOSS) return;
  steps.set(document, [...(steps.get(document) ?? []), before].slice(-MOST_STEPS));
}

/**
 * Lets a new text area go through the earlier texts of its document once more, so that undo finds them.
 * Answers them as they stood in the file.
 */
export function recallSteps(
  document: string,
  file: OpenFile,
  area: HTMLTextAreaElement,
): readonly TextOfFile[] {
  const { value: now, scrollTop, selectionStart: caret } = area;
  const earlier = steps.get(document) ?? [];
  for (const [index, step] of earlier.entries()) {
    // Nobody has written to it since it was left.
    if (isSameDocument(lastSaved(step.file), lastSaved(file))) goesOnAs(step.file, file);
    const text = editableText(step.text);
    if (index === 0) area.value = text;
    else replaceText(area, text);
  }
  replaceText(area, now);
  // A shorter text among them has taken the author to its end.
  area.setSelectionRange(caret, caret);
  area.scrollTop = scrollTop;
  return earlier;
}

import { editableText } from './editor/sourceForm';
import { changeBetween, replaceText } from './replaceText';

/** So much has to go from a text before it is kept: a sentence, not the slips of every line. */
const LEAST_LOSS = 20;
const MOST_STEPS = 5;

/** By document, the texts from which the author took much away, the latest last. */
const steps = new Map<string, readonly string[]>();

/** With its text area the browser forgets every step in it. Those that took much away are kept here. */
export function noteStep(document: string, before: string, now: string): void {
  const { head, tail } = changeBetween(before, now);
  if (before.length - head - tail < LEAST_LOSS) return;
  steps.set(document, [...(steps.get(document) ?? []), before].slice(-MOST_STEPS));
}

/**
 * Lets a new text area go through the earlier texts of its document once more, so that undo finds them.
 * Answers them as they stood in the file.
 */
export function recallSteps(document: string, area: HTMLTextAreaElement): readonly string[] {
  const { value: now, scrollTop, selectionStart: caret } = area;
  const earlier = steps.get(document) ?? [];
  for (const [index, text] of earlier.map(editableText).entries()) {
    if (index === 0) area.value = text;
    else replaceText(area, text);
  }
  replaceText(area, now);
  // A shorter text among them has taken the author to its end.
  area.setSelectionRange(caret, caret);
  area.scrollTop = scrollTop;
  return earlier;
}

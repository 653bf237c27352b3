/**
 * The ref of a field that opens with words in it: whoever comes back to them mostly adds to them. Only
 * then, since a field also gets the focus anew each time that its window does.
 */
export const caretAtEnd = (field: HTMLTextAreaElement | null): void =>
  field?.setSelectionRange(field.value.length, field.value.length);

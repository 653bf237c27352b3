/** What an editor opens, and a search looks into. */
export const MAX_EDITABLE_BYTES = 1024 * 1024;

/** Whether an editor would refuse this text. Few texts have to be counted for it. */
export const isTooLong = (text: string): boolean =>
  text.length * 3 > MAX_EDITABLE_BYTES &&
  new TextEncoder().encode(text).length > MAX_EDITABLE_BYTES;

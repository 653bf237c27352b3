import { readBy } from '../syntax/readBy';

/**
 * Four blanks before a paragraph are its indent, as text files of Chinese authors have it. Markdown would
 * take them for code.
 */
export const indentedParagraphs = readBy({ disable: { null: ['codeIndented'] } });

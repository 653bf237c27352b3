/**
 * What other programs write above a document tells of the document, in lines of a name, a colon and a
 * blank between two rules. Any other rule at the top stands above a scene.
 */
const FRONT_MATTER =
  /^---[ \t]*\r?\n(?=[^\s:：#-][^:：\n]*:\s)(?:(?:[^\s:：#-][^:：\n]*:(?=\s)|[ \t#-]|(?=\r?\n))[^\n]*\n)*?---[ \t]*(?:\r?\n|$)/;

export const hasFrontMatter = (text: string): boolean => FRONT_MATTER.test(text);

/** The text behind the front matter, and behind the byte order mark of some editors. */
export const stripFrontMatter = (text: string): string =>
  text.replace(/^\uFEFF/, '').replace(FRONT_MATTER, '');

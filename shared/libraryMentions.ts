import { withoutSkillKeys } from './mentions';

// A book of the AI library stands in a message as "@图书馆/<title>". What the agent needs to find
// the book follows in brackets, which the author never sees.
const MENTION = /@图书馆\/([^\s（()）]{1,60})(?:（骨架目录：([^）]*)）)?/g;

/** What a message calls a book. Blanks and brackets would end the name: the longest piece finds the book. */
export const libraryName = (title: string): string =>
  title
    .split(/[\s（()）]+/)
    .reduce((longest, piece) => (piece.length > longest.length ? piece : longest));

export const libraryMention = (title: string): string => `@图书馆/${libraryName(title)}`;

export type LibraryMentionPart =
  | { readonly kind: 'text'; readonly text: string }
  | { readonly kind: 'library'; readonly title: string; readonly url: string };

export const hasLibraryMention = (text: string): boolean => text.search(MENTION) >= 0;

/** The message as its author wrote it, to be read or edited. */
export const withoutLibraryNotes = (text: string): string => text.replace(MENTION, '@图书馆/$1');

export const libraryMentionsToTitles = (text: string): string => text.replace(MENTION, '《$1》');

/** The message on one line, as a title or a summary shows it. */
export const libraryMentionPlainText = (text: string, projectPaths?: readonly string[]): string =>
  libraryMentionsToTitles(withoutSkillKeys(text, projectPaths)).replace(/\s+/g, ' ').trim();

export function splitLibraryMentions(text: string): LibraryMentionPart[] {
  const parts: LibraryMentionPart[] = [];
  let end = 0;
  const addText = (until: number) => {
    if (until > end) parts.push({ kind: 'text', text: text.slice(end, until) });
  };
  for (const match of text.matchAll(MENTION)) {
    const [whole, title = '', note = ''] = match;
    addText(match.index);
    parts.push({ kind: 'library', title, url: note.split('，')[0] ?? '' });
    end = match.index + whole.length;
  }
  addText(text.length);
  return parts;
}

/**
 * Puts the note behind the first mention of a book that has none yet. The book's name may be only the
 * beginning of what was taken for it.
 */
export function noteLibraryMention(
  text: string,
  title: string,
  note: string,
  name = title,
): string {
  let isNoted = false;
  return text.replace(MENTION, (mention, mentioned: string, existing?: string) => {
    if (isNoted || mentioned !== title || existing !== undefined) return mention;
    isNoted = true;
    return `@图书馆/${name}（骨架目录：${note}）${title.slice(name.length)}`;
  });
}

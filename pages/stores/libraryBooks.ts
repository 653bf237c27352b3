import {
  libraryName,
  noteLibraryMention,
  splitLibraryMentions,
} from '../../shared/libraryMentions';
import type { LibraryBook } from '../../shared/records/feeds';
import { bridge } from '../bridge/bridge';
import { siteAddress } from '../bridge/siteAddress';

const SEARCHED_BOOKS = 6;

interface NamedBook {
  readonly id: string;
  /** As the message calls it. */
  readonly name: string;
}

/** The books that messages have named, for the life of the page. */
const knownBooks = new Map<string, NamedBook>();

/** A message that names one of these goes out without asking the library once more. */
export function rememberBooks(books: readonly LibraryBook[]): void {
  for (const { id, title } of books) {
    const name = libraryName(title);
    // Of "北岭旧案" and "北岭旧案（下）", the first has the name for itself.
    if (id && (title === name || !knownBooks.has(name))) knownBooks.set(name, { id, name });
  }
}

/**
 * What may be a book's name, the longest first: Chinese goes on behind it without a blank, as in
 * "北岭旧案，写开头", and titles hold the same marks.
 */
const namesIn = (words: string): string[] =>
  [...words.matchAll(/[，。；：！？、的]|$/g)]
    .map(({ index }) => words.slice(0, index))
    .filter(Boolean)
    .toReversed();

async function searchBook(name: string, words: string): Promise<NamedBook | undefined> {
  // A message goes out even when the library does not answer.
  const books = await bridge.searchLibraryBooks(name, SEARCHED_BOOKS).catch(() => []);
  const isCalled = ({ title }: LibraryBook) => libraryName(title) === name;
  // What ends before a 的 may be the beginning of quite another title.
  const isAlike = ({ title }: LibraryBook) =>
    words[name.length] !== '的' && (title.includes(name) || name.includes(title));
  const book = books.find(isCalled) ?? books.find(isAlike);
  if (!book?.id) return undefined;
  const full = libraryName(book.title);
  return { id: book.id, name: words.startsWith(full) ? full : name };
}

async function findBook(words: string): Promise<NamedBook | undefined> {
  const known = knownBooks.get(words);
  if (known) return known;
  const found = await Promise.all(namesIn(words).map((name) => searchBook(name, words)));
  const book = found.find((candidate) => candidate !== undefined);
  if (book) knownBooks.set(words, book);
  return book;
}

/** Tells the agent where the first books that a message names can be read. */
export async function expandLibraryMentions(text: string, limit = 2): Promise<string> {
  const mentions = splitLibraryMentions(text).filter((part) => part.kind === 'library');
  const titles = [...new Set(mentions.map(({ title }) => title))].slice(0, limit);
  let expanded = text;
  for (const title of titles) {
    if (mentions.some((mention) => mention.title === title && mention.url)) continue;
    const book = await findBook(title);
    if (!book) continue;
    const address = `${siteAddress()}/library/${book.id}/index.md`;
    expanded = noteLibraryMention(expanded, title, `${address}，先 curl 读完再动笔`, book.name);
  }
  return expanded;
}

import { noteLibraryMention, splitLibraryMentions } from '../../shared/libraryMentions';
import { bridge } from '../bridge/bridge';
import { siteAddress } from '../bridge/siteAddress';

const SEARCHED_BOOKS = 6;
/** The ids of the books that messages have named, for the life of the page. */
const bookIds = new Map<string, string>();

async function findBookId(title: string): Promise<string | undefined> {
  const known = bookIds.get(title);
  if (known !== undefined) return known || undefined;
  // A message goes out even when the library does not answer.
  const books = await bridge.searchLibraryBooks(title, SEARCHED_BOOKS).catch(() => undefined);
  if (!books) return undefined;
  const book =
    books.find((candidate) => candidate.title === title) ??
    books.find((candidate) => candidate.title.includes(title) || title.includes(candidate.title));
  bookIds.set(title, book?.id ?? '');
  return book?.id;
}

/** Tells the agent where the first books that a message names can be read. */
export async function expandLibraryMentions(text: string, limit = 2): Promise<string> {
  const mentions = splitLibraryMentions(text).filter((part) => part.kind === 'library');
  const titles = [...new Set(mentions.map(({ title }) => title))].slice(0, limit);
  let expanded = text;
  for (const title of titles) {
    if (mentions.some((mention) => mention.title === title && mention.url)) continue;
    const id = await findBookId(title);
    if (!id) continue;
    const address = `${siteAddress()}/library/${id}/index.md`;
    expanded = noteLibraryMention(expanded, title, `${address}，先 curl 读完再动笔`);
  }
  return expanded;
}

import { isRecord, listOf, textOf } from '../../shared/jsonValues';
import { splitLibraryMentions } from '../../shared/libraryMentions';
import { bridge } from '../bridge/bridge';
import { siteAddress } from '../bridge/siteAddress';

/** A book of the AI library. */
export interface LibraryBook {
  readonly id: string;
  readonly title: string;
  readonly category?: string;
  readonly platform?: string;
  readonly readerCount?: number;
}

const parseBook = (value: unknown): LibraryBook[] => {
  const title = isRecord(value) && textOf(value.title);
  if (!isRecord(value) || !title) return [];
  const { id, readerCount } = value;
  const category = textOf(value.category);
  const platform = textOf(value.platform);
  return [
    {
      id: String(id ?? ''),
      title,
      ...(category && { category }),
      ...(platform && { platform }),
      ...(typeof readerCount === 'number' && { readerCount }),
    },
  ];
};

/** Never fails: without an answer there are no books. */
export async function searchLibraryBooks(query: string, limit: number): Promise<LibraryBook[]> {
  const found = await bridge.searchLibraryBooks(query, limit).catch(() => []);
  return listOf(found).flatMap(parseBook).slice(0, limit);
}

const SEARCHED_BOOKS = 6;
/** The ids of the books that messages have named, for the life of the page. */
const bookIds = new Map<string, string>();

async function findBookId(title: string): Promise<string | undefined> {
  const known = bookIds.get(title);
  if (known !== undefined) return known || undefined;
  const books = await searchLibraryBooks(title, SEARCHED_BOOKS);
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
    const mention = `@图书馆/${title}`;
    const note = `（骨架目录：${siteAddress()}/library/${id}/index.md，先 curl 读完再动笔）`;
    expanded = expanded.replace(mention, () => mention + note);
  }
  return expanded;
}

import { isRecord, listOf, textOf } from '../../shared/jsonValues';
import { platformLabel } from '../../shared/platformLabel';
import type { LibraryBook } from '../../shared/records/feeds';
import { publicAddress, readSiteJson } from '../publicSite';

const TIMEOUT_MS = 6000;
const MAX_KEYWORD_LENGTH = 40;

function bookFrom(value: unknown): LibraryBook | undefined {
  const title = isRecord(value) && textOf(value.title);
  if (!title) return undefined;
  const platform = textOf(value.platform) ?? '';
  const readerCount = Number(value.readerCount ?? value.reader_count);
  return {
    id: textOf(value.id) ?? '',
    title,
    category: textOf(value.category) ?? '',
    platform: platformLabel(platform),
    readerCount: Number.isFinite(readerCount) ? readerCount : 0,
  };
}

/** In the order of the site, which ranks by how well they fit; one for each title. */
export function booksFrom(answer: unknown): LibraryBook[] {
  const byTitle = new Map<string, LibraryBook>();
  for (const item of listOf(isRecord(answer) ? answer.items : undefined)) {
    const book = bookFrom(item);
    if (book && !byTitle.has(book.title)) byTitle.set(book.title, book);
  }
  return [...byTitle.values()];
}

export function searchQuery(query: string, limit = 6): Readonly<Record<string, string>> {
  const size = Math.min(10, Math.max(1, Math.trunc(limit) || 6));
  const keyword = query.trim().slice(0, MAX_KEYWORD_LENGTH);
  return { perPage: String(size), ...(keyword && { q: keyword }) };
}

/** Books of the AI library; none when the site cannot be asked. */
export async function searchLibraryBooks(query: string, limit?: number): Promise<LibraryBook[]> {
  const address = publicAddress('/api/rank/books', searchQuery(query, limit));
  return readSiteJson(address, '图书馆', TIMEOUT_MS).then(booksFrom, () => []);
}

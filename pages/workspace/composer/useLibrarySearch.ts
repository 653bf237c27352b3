import { useEffect, useState } from 'react';
import type { LibraryBook } from '../../../shared/records/feeds';
import { bridge } from '../../bridge/bridge';
import { track } from '../../stores/analytics';
import { rememberBooks } from '../../stores/libraryBooks';

const BOOKS = 6;
const TYPING_PAUSE = 160;

/** The books that answer a query; without a query nothing is searched. */
export function useLibrarySearch(query: string | undefined): readonly LibraryBook[] {
  const words = query?.trim();
  const [found, setFound] = useState<{ query: string; books: readonly LibraryBook[] }>();
  useEffect(() => {
    if (words === undefined) return;
    let isWanted = true;
    const timer = setTimeout(
      async () => {
        const books = await bridge.searchLibraryBooks(words, BOOKS).catch(() => []);
        rememberBooks(books);
        if (!isWanted) return;
        setFound({ query: words, books });
        track('library_search_submitted', {
          inputLength: words.length,
          resultCount: books.length,
          source: 'composer',
        });
      },
      words ? TYPING_PAUSE : 0,
    );
    return () => {
      isWanted = false;
      clearTimeout(timer);
    };
  }, [words]);
  return found && found.query === words ? found.books : [];
}

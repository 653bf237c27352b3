import { bridge } from '../../bridge/bridge';
import { isBookAnalysing } from '../model/bookState';
import { applyAssetOrder, bookFromSummary, libraryNameOf, mergeRealBooks } from '../model/books';
import { mergeRuns } from '../model/deconstructions';
import type { ReferenceBook } from '../model/records';
import { assetIdsOf, reconcileDraftAfterAnalysis, resetDraftForBook } from '../model/setup';
import { readAssetOrder } from '../model/storage';
import { currentPlan, shownBook, useWorkbench } from './workbench';

const { getState: get, setState: set } = useWorkbench;

const hasSameAssets = (ids: readonly string[], book: ReferenceBook) =>
  ids.length === book.assets.length && assetIdsOf(book).every((id) => ids.includes(id));

/** The draft stays with its book, also when the library has taken that over under another id. */
export function setBooks(books: readonly ReferenceBook[]): void {
  const { draft } = get();
  const title = shownBook(get())?.title;
  const own =
    books.find(({ id }) => id === draft.bookId) ?? books.find((book) => book.title === title);
  const book = own ?? books[0];
  if (!book) {
    set({ books, draft: { ...draft, bookId: '', assetIds: [] } });
  } else if (!own) {
    set({ books, draft: resetDraftForBook(book), view: 'setup' });
  } else {
    const assetIds = hasSameAssets(draft.assetIds, own) ? draft.assetIds : assetIdsOf(own);
    const isSame = own.id === draft.bookId && assetIds === draft.assetIds;
    set({ books, draft: isSame ? draft : { ...draft, bookId: own.id, assetIds } });
  }
}

let steps = 0;
/** When the author last gave a book other volumes, by its title. */
const changed = new Map<string, number>();

/** Volumes are on their way to the library. When they have come, it is asked again. */
export function noteVolumes({ title }: ReferenceBook): void {
  steps += 1;
  changed.set(title, steps);
}

/** An empty answer may only mean that the library could not be read. */
async function findBooks(): Promise<() => void> {
  const asked = steps;
  const summaries = await bridge.listBooks().catch(() => []);
  return () => {
    if (summaries.length === 0) return;
    const { books } = get();
    const library = applyAssetOrder(summaries.map(bookFromSummary), readAssetOrder());
    // An answer from before the author's last change would take new volumes out again.
    const newer = books.filter(({ title }) => (changed.get(title) ?? 0) > asked);
    const now = library.map((book) => newer.find(({ title }) => title === book.title) ?? book);
    setBooks(mergeRealBooks(books, now));
  };
}

const shownName = () => {
  const book = shownBook(get());
  return book && libraryNameOf(book);
};

let reading = 0;

/** What has come of the book that is shown. Another one may be by the time that this is. */
async function findResults(): Promise<() => Promise<void>> {
  const name = shownName();
  reading += 1;
  const turn = reading;
  const [ledger, entries, runs] = name
    ? await Promise.all([
        bridge.readBookLedger(name).catch(() => null),
        bridge.listDeconstructionArtifacts(name).catch(() => []),
        bridge.listDeconstructions(name).catch(() => []),
      ])
    : [null, null, []];
  return async () => {
    if (turn !== reading) return;
    if (shownName() !== name) {
      await readResults();
      return;
    }
    const { records } = get();
    const book = shownBook(get());
    const own = records.filter(({ bookId }) => bookId === book?.id);
    const others = records.filter(({ bookId }) => bookId !== book?.id);
    set({
      ledger,
      files: entries?.filter(({ isDirectory }) => !isDirectory) ?? null,
      ...(book && { records: [...mergeRuns(own, book, runs), ...others] }),
    });
  };
}

/** Reads what has come of the book that is shown. */
export async function readResults(): Promise<void> {
  const show = await findResults();
  await show();
}

/** Reads the shelf and the book that is shown, and fits the draft to what a split has found. */
export async function refreshLibrary(): Promise<void> {
  const wasAnalysing = isBookAnalysing(shownBook(get()));
  const [showBooks, showResults] = await Promise.all([findBooks(), findResults()]);
  // At once: beside an older ledger, the volumes would seem to be out of order.
  showBooks();
  await showResults();
  if (!wasAnalysing || isBookAnalysing(shownBook(get()))) return;
  set({ draft: reconcileDraftAfterAnalysis(get().draft, currentPlan()) });
}

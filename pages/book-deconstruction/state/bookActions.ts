import { bridge } from '../../bridge/bridge';
import { useDeconstructionRunsStore } from '../../stores/deconstructionRunsStore';
import { errorText } from '../../stores/errorText';
import { toast } from '../../stores/toastStore';
import { isNamed, libraryNameOf, moveBook, newLocalBook } from '../model/books';
import { draftOfRun } from '../model/deconstructions';
import type { DeconstructionDraft, ReferenceBook } from '../model/records';
import { draftOnEnterSetup } from '../model/setup';
import { keepAssetOrder } from '../model/storage';
import { readResults, setBooks } from './library';
import { useWorkbench } from './workbench';

const { getState: get, setState: set } = useWorkbench;

/** How long a failure can be read. */
export const FAILURE_SHOWN = 5200;

export function enterSetup(book: ReferenceBook, change: Partial<DeconstructionDraft> = {}): void {
  const { draft } = get();
  const isOther = draft.bookId !== book.id;
  set({
    draft: { ...draftOnEnterSetup(draft, book), ...change },
    view: 'setup',
    selectedRecordId: null,
    filePath: '索引.md',
    stop: null,
    error: '',
    ...(isOther && { ledger: null, files: null }),
  });
  if (isOther) void readResults();
}

/** A run of the book is followed on, or from now on: the page follows one at a time. */
export function selectBook(book: ReferenceBook): void {
  const { draft, records } = get();
  if (draft.bookId === book.id && draft.step === 'running') {
    set({ view: 'setup', selectedRecordId: null, error: '' });
    return;
  }
  const run = useDeconstructionRunsStore
    .getState()
    .activeRuns.find(({ bookName, runId }) => isNamed(book, bookName) && runId !== draft.taskId);
  const record = records.find(({ id }) => id === run?.runId);
  enterSetup(book, run && draftOfRun(run, book, record));
}

/** Two books of one name would be one in the library, and the second would take the texts of the first. */
export function createBook(title: string): void {
  const { books } = get();
  const made = newLocalBook(title, crypto.randomUUID(), new Date().toISOString());
  const twin = books.find((book) => isNamed(book, made.title));
  set({ books: twin ? books : [...books, made], dialog: null });
  selectBook(twin ?? made);
}

export const reorderBooks = (moved: string, target: string): void =>
  set({ books: moveBook(get().books, moved, target) });

/**
 * Whether something has left the library; if not, the author reads why.
 * @param stuck is said of a folder that stays
 * @param unexplained is said when nobody knows the reason
 */
export async function hasGone(
  removal: Promise<boolean>,
  stuck: string,
  unexplained: string,
): Promise<boolean> {
  const failure = await removal.then(
    (isGone) => (isGone ? '' : stuck),
    (error) => {
      const reason = errorText(error);
      return reason ? `删除失败：${reason}` : unexplained;
    },
  );
  if (failure) toast.error(failure, FAILURE_SHOWN);
  return !failure;
}

export async function deleteBook(book: ReferenceBook): Promise<void> {
  const isGone = await hasGone(
    bridge.deleteBook(libraryNameOf(book)),
    `删除失败：《${book.title}》的目录无法移除，它仍然存在。请检查是否有文件被占用。`,
    '删除失败，参考书仍然存在。',
  );
  if (!isGone) return;
  keepAssetOrder(book.id);
  const { books, records, draft } = get();
  const isShown = draft.bookId === book.id;
  set({
    records: records.filter(({ bookId }) => bookId !== book.id),
    dialog: null,
    ...(isShown && {
      view: 'setup',
      selectedRecordId: null,
      stop: null,
      ledger: null,
      files: null,
    }),
  });
  setBooks(books.filter(({ id }) => id !== book.id));
  if (isShown) void readResults();
}

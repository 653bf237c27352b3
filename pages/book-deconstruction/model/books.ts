import { baseName } from '../../../shared/paths';
import type {
  BookImportJob,
  BookImportProgress,
  ReferenceBookSummary,
} from '../../../shared/records/book';
import type { BookAsset, ReferenceBook } from './records';

const DEFAULT_BOOK_TITLE = '新参考书';

/** From the id of a book to the files of its volumes, as the author ordered them. */
export type AssetOrder = Readonly<Record<string, readonly string[]>>;

/** What the library calls the book. One that it does not have yet will get its title for a name. */
export const libraryNameOf = ({ id, title, local }: ReferenceBook): string => (local ? title : id);

export const isNamed = ({ id, title }: ReferenceBook, name: string): boolean =>
  id === name || title === name;

/** The first name to propose that no book has: the texts of two would become one. */
export function freeBookTitle(
  books: readonly ReferenceBook[],
  wanted = DEFAULT_BOOK_TITLE,
): string {
  const isFree = (title: string) => !books.some((book) => isNamed(book, title));
  let title = wanted;
  for (let n = 2; !isFree(title); n++) title = `${wanted} ${n}`;
  return title;
}

/** The library drops the ending as well when it names a book. */
const withoutTextEnding = (title: string) =>
  title
    .trim()
    .replace(/\.txt$/i, '')
    .trim();

export const newLocalBook = (title: string, id: string, createdAt: string): ReferenceBook => ({
  id,
  title: withoutTextEnding(title) || DEFAULT_BOOK_TITLE,
  createdAt,
  assets: [],
  local: true,
});

export const bookFromSummary = ({
  bookName,
  title,
  confidence,
  agentArbitrationRequired,
  qualityReasons,
  cleaning,
  assets,
}: ReferenceBookSummary): ReferenceBook => ({
  id: bookName,
  title,
  createdAt: '',
  ...(confidence !== undefined && { confidence }),
  ...(agentArbitrationRequired !== undefined && { agentArbitrationRequired }),
  ...(qualityReasons?.length && { qualityReasons }),
  ...(cleaning && { cleaning }),
  assets: assets.map((asset) => ({ ...asset, uploadedAt: '' })),
});

/** Takes an entry out and puts it where the other one stands; the list itself when there is nothing to do. */
function moveEntry<T>(
  entries: readonly T[],
  idOf: (entry: T) => string,
  moved: string,
  target: string,
): readonly T[] {
  const ids = entries.map(idOf);
  const [from, to] = [ids.indexOf(moved), ids.indexOf(target)];
  const entry = entries[from];
  if (entry === undefined || to < 0 || from === to) return entries;
  return entries.toSpliced(from, 1).toSpliced(to, 0, entry);
}

export const moveAsset = (book: ReferenceBook, moved: string, target: string): ReferenceBook => ({
  ...book,
  assets: moveEntry(book.assets, ({ assetId }) => assetId, moved, target),
});

export const moveBook = (books: readonly ReferenceBook[], moved: string, target: string) =>
  moveEntry(books, ({ id }) => id, moved, target);

export const withoutAsset = (book: ReferenceBook, removed: string): ReferenceBook => ({
  ...book,
  assets: book.assets.filter(({ assetId }) => assetId !== removed),
});

export const replaceBook = (books: readonly ReferenceBook[], book: ReferenceBook) =>
  books.map((other) => (other.id === book.id ? book : other));

/** New volumes behind the others; a file that is there already is taken anew in its place. */
export function mergeAssetsByPath(
  assets: readonly BookAsset[],
  added: readonly BookAsset[],
): readonly BookAsset[] {
  const keyOf = ({ filePath, assetId }: BookAsset) => filePath ?? assetId;
  return [...new Map([...assets, ...added].map((asset) => [keyOf(asset), asset])).values()];
}

export const filePathsOf = ({ assets }: ReferenceBook): readonly string[] =>
  assets.flatMap(({ filePath }) => filePath || []);

/** Marks the volumes of some files, as waiting or as failed for a reason. */
export const markAssets = (
  book: ReferenceBook,
  isMeant: (asset: BookAsset) => boolean,
  error?: string,
): ReferenceBook => ({
  ...book,
  assets: book.assets.map((asset) => {
    if (!isMeant(asset)) return asset;
    const { analysisError, ...rest } = asset;
    return error === undefined
      ? { ...rest, analysisState: 'pending' }
      : { ...rest, analysisState: 'failed', analysisError: error };
  }),
});

/** A book whose order is kept shows the volumes of that order and no others. */
export const applyAssetOrder = (
  books: readonly ReferenceBook[],
  order: AssetOrder,
): readonly ReferenceBook[] =>
  books.map((book) => {
    const paths = order[book.id];
    if (!paths) return book;
    const byPath = new Map(book.assets.map((asset) => [asset.filePath, asset]));
    // The library may have been moved since. Its copies have a folder and names of their own.
    const byName = new Map(book.assets.map((asset) => [baseName(asset.filePath ?? ''), asset]));
    const find = (path: string) => byPath.get(path) ?? byName.get(baseName(path));
    return { ...book, assets: paths.flatMap((path) => find(path) ?? []) };
  });

/** The library's books, in the author's order, and those that the library does not have yet. */
export function mergeRealBooks(
  shown: readonly ReferenceBook[],
  library: readonly ReferenceBook[],
): readonly ReferenceBook[] {
  if (library.length === 0) return shown;
  const left = new Set(library);
  const kept = shown.flatMap((book) => {
    const twin = library.find((real) => real.id === book.id || real.title === book.title);
    if (!twin) return book.local ? [book] : [];
    return left.delete(twin) ? [twin] : [];
  });
  return [...kept, ...left];
}

/** The newest report of an import comes first. */
export function mergeImportProgress(
  jobs: readonly BookImportJob[],
  progress: BookImportProgress,
): readonly BookImportJob[] {
  const now = new Date().toISOString();
  const { filePaths = [], createdAt = now } =
    jobs.find(({ jobId }) => jobId === progress.jobId) ?? {};
  return [
    { ...progress, filePaths, createdAt, updatedAt: now },
    ...jobs.filter(({ jobId }) => jobId !== progress.jobId),
  ];
}

export const latestBookImportJob = (
  jobs: readonly BookImportJob[],
  book: ReferenceBook,
): BookImportJob | undefined =>
  jobs
    .filter(({ bookName }) => isNamed(book, bookName))
    .reduce<BookImportJob | undefined>(
      (latest, job) => (latest && latest.createdAt >= job.createdAt ? latest : job),
      undefined,
    );

/** The name of a file without its last ending. */
export const volumeNameOf = (fileName: string): string => fileName.replace(/\.[^.]*$/, '').trim();

/** A book that still has the name proposed for it takes that of its first text. */
export function titleWithText(
  { id, title, assets }: ReferenceBook,
  fileName: string,
  books: readonly ReferenceBook[],
): string {
  // Where it has emptied a book, the library goes on with that folder.
  const isNew = id !== title && assets.length === 0;
  const isProposed = title.replace(/ \d+$/, '') === DEFAULT_BOOK_TITLE;
  const named = freeBookTitle(books, volumeNameOf(fileName));
  return isNew && isProposed && !validateBookTitle(named) ? named : title;
}

const TITLE_LENGTH = 40;
const FORBIDDEN = /[\\/:*?"<>|]/;

export function validateBookTitle(text: string): string | undefined {
  const title = text.trim();
  if (!title) return '请填写参考书名称';
  if (title.length > TITLE_LENGTH) return `参考书名称不能超过 ${TITLE_LENGTH} 个字`;
  if (FORBIDDEN.test(title)) return '书名不能包含 \\ / : * ? " < > | 这些字符';
  if (title.startsWith('.')) return '书名不能以点号开头';
  // The library takes it for the way out of a folder, and refuses every text of the book.
  if (title.includes('..')) return '书名不能包含连续的点号，省略号请写成 ……';
  return undefined;
}

import { analysedFiles } from '../../../shared/analysedFiles';
import {
  type BookImportJob,
  type BookImportProgress,
  hasEnded,
} from '../../../shared/records/book';
import { rangesNow, wholeNow } from '../../../shared/renumbering';
import { bridge } from '../../bridge/bridge';
import { useConversationStore } from '../../stores/conversationStore';
import { errorText } from '../../stores/errorText';
import { toast } from '../../stores/toastStore';
import {
  filePathsOf,
  isNamed,
  libraryNameOf,
  markAssets,
  mergeAssetsByPath,
  mergeImportProgress,
  moveAsset,
  replaceBook,
  titleWithText,
  volumeNameOf,
  withoutAsset,
} from '../model/books';
import type { BookAsset, ReferenceBook } from '../model/records';
import { assetIdsOf, defaultTaskName, planDraft } from '../model/setup';
import { keepAssetOrder } from '../model/storage';
import { FAILURE_SHOWN } from './bookActions';
import { noteVolumes, refreshLibrary, setBooks } from './library';
import { shownBook, useWorkbench } from './workbench';

const { getState: get, setState: set } = useWorkbench;

const ask = () => useConversationStore.getState().ask;

export interface TxtFile {
  readonly fileName: string;
  readonly filePath: string;
}

const isWaiting = ({ analysisState }: BookAsset) => analysisState === 'pending';
const hasFailed = ({ analysisState }: BookAsset) => analysisState === 'failed';

const changeBook = (id: string, change: (book: ReferenceBook) => ReferenceBook): void =>
  setBooks(get().books.map((book) => (book.id === id ? change(book) : book)));

/** Hands the files of a book to the library, in the order of its volumes. Answers whether it takes them. */
async function importFiles(
  book: ReferenceBook,
  filePaths: readonly string[],
  isNew: (asset: BookAsset) => boolean,
  failure: string,
): Promise<boolean> {
  const { id, title } = book;
  noteVolumes(book);
  set({ error: '' });
  try {
    const { jobId } = await bridge.startBookImport({ filePaths, bookName: title });
    // The library's own order counts again.
    keepAssetOrder(id);
    keepAssetOrder(title);
    if (get().importJobs.some((job) => job.jobId === jobId)) return true;
    const begun = { jobId, bookName: title, stage: 'reading', percent: 0, doneAssets: 0 } as const;
    set({
      importJobs: mergeImportProgress(get().importJobs, {
        ...begun,
        totalAssets: filePaths.length,
      }),
    });
    return true;
  } catch (error) {
    const reason = errorText(error, failure);
    set({ error: reason });
    changeBook(id, (now) => markAssets(now, isNew, reason));
    return false;
  }
}

export async function addTxtFiles(
  { title }: ReferenceBook,
  files: readonly TxtFile[],
): Promise<void> {
  // While the author looked for the files, the import before them may have ended.
  const target = get().books.find((book) => book.title === title);
  if (!target) return;
  const added = files.map(({ fileName, filePath }): BookAsset => {
    return {
      // Until the library names it: two folders may hold a file of one name.
      assetId: filePath,
      fileName,
      volumeName: volumeNameOf(fileName),
      chapterCount: 0,
      wordCount: 0,
      fingerprint: '',
      uploadedAt: new Date().toISOString(),
      filePath,
      analysisState: 'pending',
    };
  });
  const { books, draft } = get();
  const book = {
    ...target,
    title: titleWithText(target, files[0]?.fileName ?? '', books),
    assets: mergeAssetsByPath(target.assets, added),
  };
  if (draft.taskName === defaultTaskName(target)) {
    set({ draft: { ...draft, taskName: defaultTaskName(book) } });
  }
  setBooks(replaceBook(books, book));
  const paths = new Set(files.map(({ filePath }) => filePath));
  const isNew = ({ filePath = '' }: BookAsset) => paths.has(filePath);
  await importFiles(book, filePathsOf(book), isNew, 'TXT 导入失败。');
}

export async function retryImport(book: ReferenceBook): Promise<void> {
  const paths = filePathsOf(book);
  if (paths.length === 0) {
    set({ error: '找不到可重试的 TXT 清单。' });
    return;
  }
  changeBook(book.id, (now) => markAssets(now, hasFailed));
  await importFiles(book, paths, isWaiting, '重试导入失败。');
}

/** What the library tells of an import that goes on. */
export function takeImportProgress(progress: BookImportProgress): void {
  const { bookName, stage, doneAssets, error = '解析失败，请重试' } = progress;
  const importJobs = mergeImportProgress(get().importJobs, progress);
  const [own, ...others] = importJobs;
  set({ importJobs });
  // One that waits behind it has the volumes that the book is to have by now.
  const isNext = (job: BookImportJob) =>
    job.bookName === bookName && !hasEnded(job) && own && job.createdAt >= own.createdAt;
  if (others.some(isNext)) return;
  if (stage === 'failed') {
    setBooks(
      get().books.map((book) =>
        isNamed(book, bookName) ? markAssets(book, isWaiting, error) : book,
      ),
    );
  }
  if (stage === 'done') {
    toast.success(`《${bookName}》：${doneAssets} 个 TXT 解析完成，章节与字数已更新`);
    void refreshLibrary();
  }
}

const show = (book: ReferenceBook) => setBooks(replaceBook(get().books, book));

/** What it costs to split the volumes as they stand here: chapters that were read in one go may be torn apart. */
function rereadNote(book: ReferenceBook): string {
  const { draft, ledger } = get();
  const { chapters } = planDraft({ ...draft, assetIds: assetIdsOf(book) }, book, ledger);
  let last = 0;
  const places = chapters
    .toSorted((a, b) => a.volumeOrdinal - b.volumeOrdinal)
    .map((volume) => {
      const from = last + 1;
      last += volume.to - volume.from + 1;
      return { from, to: last, former: volume.from };
    });
  const lost = ledger?.deconstruction.readBatches?.filter(
    (batch) => rangesNow(batch, [places]).length > 0 && !wholeNow(batch, [places]),
  );
  return lost?.length ? `章节会重新编号，已读过的 ${lost.length} 批要重新读。` : '';
}

/** Gives a book other volumes, or another order. A run reads what the library has, which splits them anew. */
async function changeVolumes(book: ReferenceBook, next: ReferenceBook): Promise<void> {
  const paths = filePathsOf(next);
  if (paths.length === 0) {
    show(next);
    if (!next.local) keepAssetOrder(next.id, []);
    return;
  }
  show(markAssets(next, () => true));
  const isTaken = await importFiles(next, paths, () => false, '分卷没有改动，请稍后重试。');
  if (!isTaken) show(book);
}

/** Results name chapters by their numbers: the volumes that they speak of stay at their places. */
const analysedIds = (): readonly string[] => {
  const { ledger } = get();
  return ledger ? analysedFiles(ledger).map(({ assetId }) => assetId) : [];
};

export function reorderVolumes(moved: string, target: string): void {
  const book = shownBook(get());
  if (!book) return;
  const next = moveAsset(book, moved, target);
  const analysed = analysedIds();
  const isInPlace = ({ assets }: ReferenceBook) =>
    analysed.every((assetId, index) => assets[index]?.assetId === assetId);
  if (isInPlace(book) && !isInPlace(next)) {
    toast.error('已有拆解成品的分卷不能换位置。要换顺序，请先删除那次拆解。', FAILURE_SHOWN);
    return;
  }
  const description = rereadNote(next);
  if (!description) {
    void changeVolumes(book, next);
    return;
  }
  ask()({
    kind: 'confirm',
    title: '换分卷的位置',
    description,
    confirmText: '换位置',
    onConfirm: () => changeVolumes(book, next),
  });
}

async function removeVolume(book: ReferenceBook, asset: BookAsset): Promise<void> {
  const { filePath } = asset;
  const left = withoutAsset(book, asset.assetId);
  const isOnlyUploaded = isWaiting(asset) && left.assets.length === 0;
  if (!isOnlyUploaded && !hasFailed(asset)) {
    await changeVolumes(book, left);
    return;
  }
  const name = libraryNameOf(book);
  try {
    const isGone = filePath && (await bridge.removeBookImportFile(name, filePath));
    // The import that it waited for has taken it in before it could go.
    if (!isGone && isOnlyUploaded) keepAssetOrder(name, []);
    // The library may know nothing of an emptied book, which the author has not deleted.
    show(left.assets.length > 0 ? left : { ...left, local: true });
    await refreshLibrary();
  } catch (error) {
    const reason = errorText(error);
    toast.error(
      reason ? `移出失败：${reason}` : '移出失败，这本 TXT 仍然在书库里。',
      FAILURE_SHOWN,
    );
  }
}

export function askRemoveVolume(assetId: string): void {
  const book = shownBook(get());
  const asset = book?.assets.find((volume) => volume.assetId === assetId);
  if (!book || !asset) return;
  if (analysedIds().includes(assetId)) {
    toast.error('这一卷已有拆解成品，不能移出。要换掉它，请先删除那次拆解。', FAILURE_SHOWN);
    return;
  }
  ask()({
    kind: 'confirm',
    title: '移出这份 TXT',
    description: `「${asset.fileName}」会从这本书里移出。TXT 文件本身不会被删除，书库里的副本也还在。${rereadNote(withoutAsset(book, assetId))}`,
    confirmText: '移出',
    destructive: true,
    onConfirm: () => removeVolume(book, asset),
  });
}

export async function inspectSource(book: ReferenceBook): Promise<void> {
  const { id: bookId } = book;
  set({ sourceAction: { bookId, busy: 'inspect' } });
  try {
    const { cleaning } = await bridge.inspectBookSource(libraryNameOf(book));
    set({ sourceAction: { bookId, inspection: cleaning } });
  } catch (error) {
    set({ sourceAction: { bookId, error: errorText(error, '源体检失败。') } });
  }
}

export async function cleanSource(book: ReferenceBook): Promise<void> {
  const { id: bookId } = book;
  const before = get().sourceAction;
  const inspection = before?.bookId === bookId ? before.inspection : undefined;
  set({ sourceAction: { bookId, busy: 'clean', inspection } });
  try {
    await bridge.cleanBookSource(libraryNameOf(book));
    await refreshLibrary();
    set({ sourceAction: null });
  } catch (error) {
    set({ sourceAction: { bookId, inspection, error: errorText(error, '源清洗失败。') } });
  }
}

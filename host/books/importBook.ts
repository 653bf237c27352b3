import { randomBytes } from 'node:crypto';
import { basename } from 'node:path';
import { bookChannels } from '../../bridge/channels/books';
import { inTurn } from '../../shared/inTurn';
import { isFilledText, listOf } from '../../shared/jsonValues';
import { messageOf } from '../../shared/messageOf';
import type { BookImportJob, BookImportRequest } from '../../shared/records/book';
import { type Page, pushTo } from '../channels';
import { writeImportJob } from './importJobs';
import { bookRootPath, inBookTurn, isSafeBookName } from './library';
import { reachableFile } from './reachableFile';
import { copySourceIntoLibrary } from './sourceCopies';
import { checkUpload } from './sourceGate';
import { splitChapters } from './splitChapters';

const RANDOM_SIGNS = 6;

const randomText = () =>
  Array.from(randomBytes(RANDOM_SIGNS), (byte) => (byte % 36).toString(36)).join('');

/** Only the ending of a text file goes: "重生Vol.1" and "重生Vol.2" are two books. */
const bookNameOf = ({ bookName }: BookImportRequest, filePaths: readonly string[]) =>
  (isFilledText(bookName) ? bookName : basename(filePaths[0] ?? ''))
    .replace(/\.txt$/i, '')
    .trim() || '未命名书';

type Report = (change: Partial<BookImportJob>) => Promise<void>;

/** Copies the files into the library and makes them one book, telling each step. */
async function carryOut(job: BookImportJob, report: Report): Promise<void> {
  const { bookName, filePaths } = job;
  const { length } = filePaths;
  if (length === 0) throw new Error('至少需要一个 TXT 文件。');
  await report({ stage: 'reading', percent: 0, doneAssets: 0 });
  await checkUpload(bookName, filePaths);
  const copies: string[] = [];
  for (const path of filePaths) {
    await reachableFile(path);
    copies.push(await copySourceIntoLibrary(bookRootPath(bookName), path));
    const percent = Math.round((copies.length / length) * 10);
    await report({ percent, doneAssets: copies.length });
  }
  await report({ filePaths: copies, stage: 'splitting', percent: 15 });
  const chapterCount = await splitChapters(copies, bookName);
  await report({ stage: 'indexing', percent: 90 });
  if (chapterCount === 0) {
    throw new Error('分章完成但一章都没解析出来，请检查 TXT 是否为可识别的正文章节。');
  }
  await report({ percent: 99, doneAssets: length });
  await report({ stage: 'done', percent: 100 });
}

async function runImportJob(begun: BookImportJob, page: Page | undefined): Promise<void> {
  let job = begun;
  const report: Report = async (change) => {
    job = { ...job, ...change, updatedAt: new Date().toISOString() };
    await writeImportJob(job);
    const { filePaths, createdAt, updatedAt, ...progress } = job;
    pushTo(page, bookChannels.onBookImportProgress, progress);
  };
  const { filePaths } = begun;
  await inBookTurn(job.bookName, () =>
    carryOut(job, report).catch((error) =>
      // The author corrects the own files, never the library's copies: those are taken anew.
      report({ stage: 'failed', error: messageOf(error), filePaths }),
    ),
  );
}

async function beginImport(
  bookName: string,
  filePaths: readonly string[],
  page: Page | undefined,
): Promise<{ readonly jobId: string }> {
  if (filePaths.length > 0) await checkUpload(bookName, filePaths);
  const createdAt = new Date().toISOString();
  const job: BookImportJob = {
    jobId: `book-import-${Date.now()}-${randomText()}`,
    bookName,
    filePaths,
    stage: 'reading',
    percent: 0,
    doneAssets: 0,
    totalAssets: filePaths.length,
    createdAt,
    updatedAt: createdAt,
  };
  await writeImportJob(job);
  void runImportJob(job, page);
  return { jobId: job.jobId };
}

/** Begins an import, which goes on whatever becomes of the page. */
export async function startBookImport(
  request: BookImportRequest,
  page?: Page,
): Promise<{ readonly jobId: string }> {
  const filePaths = listOf(request.filePaths).map(String);
  const bookName = bookNameOf(request, filePaths);
  if (!isSafeBookName(bookName)) {
    throw new Error(`书名不能包含路径分隔符或 ..（收到：${bookName}）。`);
  }
  // The last list of files has to win, however long it takes to look at them.
  return inTurn(`upload:${bookName}`, () => beginImport(bookName, filePaths, page));
}

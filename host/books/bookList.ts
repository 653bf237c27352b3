import { basename } from 'node:path';
import type { BookAsset, BookImportJob, ReferenceBookSummary } from '../../shared/records/book';
import { listImportJobs } from './importJobs';
import { bookNames, bookRootPath, isSafeBookName } from './library';
import { readBookSummary, stemOf } from './sourcePackage';

const waitingAsset = (path: string, { stage, error }: BookImportJob): BookAsset => ({
  assetId: stemOf(path),
  fileName: basename(path),
  volumeName: stemOf(path),
  chapterCount: 0,
  wordCount: 0,
  fingerprint: '',
  filePath: path,
  ...(stage === 'failed'
    ? { analysisState: 'failed', ...(error && { analysisError: error }) }
    : { analysisState: 'pending' }),
});

/**
 * Adds the files of unfinished imports, the newest first. A file whose chapters are in the book stays
 * there, whatever became of later imports.
 */
export function applyAnalysisState(
  assets: readonly BookAsset[],
  unfinished: readonly BookImportJob[],
): BookAsset[] {
  const result: BookAsset[] = assets.map((asset) => ({ ...asset, analysisState: 'done' }));
  for (const job of unfinished) {
    for (const path of job.filePaths) {
      // A job that broke off may still name the author's own file of a copy that is in the book.
      const isKnown = result.some(
        ({ filePath, fileName, analysisState }) =>
          filePath === path || (analysisState === 'done' && fileName === basename(path)),
      );
      if (!isKnown) result.push(waitingAsset(path, job));
    }
  }
  const reason = unfinished.find(({ stage }) => stage === 'failed')?.error;
  return result.map((asset) =>
    reason && asset.analysisState === 'failed' && !asset.analysisError
      ? { ...asset, analysisError: reason }
      : asset,
  );
}

/** An import takes all files of its book: what failed before it has been seen to, or left out. */
function sinceLastImport(newestFirst: readonly BookImportJob[]): readonly BookImportJob[] {
  const last = newestFirst.findIndex(({ stage }) => stage === 'done');
  return last < 0 ? newestFirst : newestFirst.slice(0, last);
}

/** The books of the library, and those that only a failed import knows of. */
export async function listBooks(): Promise<ReferenceBookSummary[]> {
  const jobs = await listImportJobs();
  const named = jobs.map(({ bookName }) => bookName).filter(isSafeBookName);
  const books = await Promise.all(
    [...new Set([...(await bookNames()), ...named])].map(async (bookName) => {
      const summary = await readBookSummary(bookRootPath(bookName));
      const unfinished = sinceLastImport(jobs.filter((job) => job.bookName === bookName));
      const assets = applyAnalysisState(summary?.assets ?? [], unfinished);
      if (!summary && assets.length === 0) return [];
      const { title = bookName, chapterCount = 0, totalChars = 0, ...quality } = summary ?? {};
      return [{ bookName, title, chapterCount, totalChars, fingerprint: '', ...quality, assets }];
    }),
  );
  return books.flat();
}

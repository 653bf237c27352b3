import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { isFilledText, isRecord } from '../../shared/jsonValues';
import { type BookImportJob, hasEnded } from '../../shared/records/book';
import { readJsonFile, writeJsonFileAtomically } from '../disk/jsonFiles';
import { bookLibraryRoot, inBookTurn, isSafeBookName } from './library';

const jobsFolder = () => join(bookLibraryRoot(), '.jobs');
const jobPath = ({ jobId }: Pick<BookImportJob, 'jobId'>) => join(jobsFolder(), `${jobId}.json`);

/** The record only tells how far an import is: the import goes on without it. */
export const writeImportJob = (job: BookImportJob): Promise<void> =>
  writeJsonFileAtomically(jobPath(job), job).catch(() => {});

export async function listImportJobs(): Promise<BookImportJob[]> {
  const names = await readdir(jobsFolder()).catch(() => []);
  const stored = await Promise.all(
    names
      .filter((name) => name.endsWith('.json') && !name.startsWith('.'))
      .map((name) => readJsonFile(join(jobsFolder(), name))),
  );
  return stored
    .filter((job): job is Record<string, unknown> => isRecord(job) && isFilledText(job.jobId))
    .map((job) => job as unknown as BookImportJob)
    .sort((a, b) => (a.createdAt < b.createdAt ? 1 : -1));
}

const now = () => new Date().toISOString();

/** Imports that the end of the workbench has cut off never go on. */
export async function failInterruptedImports(): Promise<void> {
  for (const job of await listImportJobs()) {
    if (hasEnded(job)) continue;
    const error = '导入被中断，请重试。';
    await writeImportJob({ ...job, stage: 'failed', error, updatedAt: now() });
  }
}

const removeJob = (job: BookImportJob): Promise<boolean> =>
  rm(jobPath(job)).then(
    () => true,
    () => false,
  );

const jobsOf = async (bookName: string) =>
  (await listImportJobs()).filter((job) => job.bookName === bookName);

/** A book whose import has failed may be known from its jobs alone. */
export const removeBookImportJobs = async (bookName: string): Promise<void> => {
  await Promise.all((await jobsOf(bookName)).map(removeJob));
};

/** Takes a file that never reached the book's chapters off its unfinished imports. */
export const removeBookImportFile = async (
  bookName: string,
  filePath: string,
): Promise<boolean> => {
  if (!isSafeBookName(bookName) || !filePath) return false;
  return inBookTurn(bookName, async () => {
    const holding = (await jobsOf(bookName)).filter(
      ({ stage, filePaths }) => stage !== 'done' && filePaths.includes(filePath),
    );
    for (const job of holding) {
      const filePaths = job.filePaths.filter((path) => path !== filePath);
      const totalAssets = filePaths.length;
      if (totalAssets === 0) await removeJob(job);
      else {
        const doneAssets = Math.min(job.doneAssets, totalAssets);
        await writeImportJob({ ...job, filePaths, totalAssets, doneAssets, updatedAt: now() });
      }
    }
    return holding.length > 0;
  });
};

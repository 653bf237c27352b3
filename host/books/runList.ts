import { dirname, join } from 'node:path';
import {
  deconstructionProgress,
  isActiveDeconstructionPhase,
} from '../../shared/bookDeconstructionProgress';
import type { BookLedger } from '../../shared/records/bookLedger';
import type {
  ActiveDeconstruction,
  DeconstructionRunRecord,
} from '../../shared/records/deconstruction';
import { readLedger } from './ledgerFile';
import { bookNames, bookRootPath } from './library';
import { scanBatchProgress } from './progress';
import { readRuns, type StoredRun } from './runFiles';
import { runsAtWork } from './runStatus';
import { readBookSummary } from './sourcePackage';

/** Where the texts of a book lie; older books may name several places. */
function sourceLocationLabel(ledger: BookLedger | null): string | undefined {
  const folders = new Set(
    ledger?.source.files.flatMap(({ filePath }) => (filePath ? [dirname(filePath)] : [])),
  );
  const [first] = folders;
  return folders.size > 1 ? `${first} 等 ${folders.size} 处` : first;
}

const toRecord = (
  bookName: string,
  { status, config, versionDir, startedAt }: StoredRun,
  sourceLocation: string | undefined,
): DeconstructionRunRecord => {
  const { outputDir, bookRoot, warnings, ...progress } = status;
  return {
    ...progress,
    bookName,
    ...(config && {
      taskId: config.taskId,
      scope: config.scope,
      focusDimensions: config.focusDimensions,
      processingProfile: config.processingProfile,
    }),
    ...(versionDir && { versionDir }),
    artifactLocation: join(bookRootPath(bookName), versionDir ?? ''),
    ...(sourceLocation && { sourceLocation }),
    ...(startedAt && { createdAt: startedAt }),
  };
};

export async function listDeconstructions(bookName: string): Promise<DeconstructionRunRecord[]> {
  const bookRoot = bookRootPath(bookName);
  const runs = await readRuns(bookRoot);
  if (runs.length === 0) return [];
  const sourceLocation = sourceLocationLabel(await readLedger(bookRoot));
  return runs.map((run) => toRecord(bookName, run, sourceLocation));
}

const toActive = (bookTitle: string, run: DeconstructionRunRecord): ActiveDeconstruction => {
  const { artifactLocation, sourceLocation, versionDir, error, interrupted, ...rest } = run;
  const { completedBatches, totalBatches, stage } = run;
  const progress = deconstructionProgress(completedBatches, totalBatches, stage);
  return { ...rest, bookTitle, progress };
};

/** The runs of all books whose agents are at work, the newest first. */
export async function listActiveDeconstructions(): Promise<ActiveDeconstruction[]> {
  await Promise.all(runsAtWork().map(({ runId }) => scanBatchProgress(runId)));
  const books = await Promise.all(
    (await bookNames()).map(async (bookName) => {
      const active = (await listDeconstructions(bookName)).filter(
        ({ phase, interrupted }) => isActiveDeconstructionPhase(phase) && !interrupted,
      );
      if (active.length === 0) return [];
      const title = (await readBookSummary(bookRootPath(bookName)))?.title ?? bookName;
      return active.map((run) => toActive(title, run));
    }),
  );
  return books.flat().sort((a, b) => (b.createdAt ?? '').localeCompare(a.createdAt ?? ''));
}

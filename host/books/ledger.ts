import { join } from 'node:path';
import { isActiveDeconstructionPhase } from '../../shared/bookDeconstructionProgress';
import { rawTextOf } from '../../shared/jsonValues';
import type { BookLedger, LedgerRun } from '../../shared/records/bookLedger';
import type { ChapterRange } from '../../shared/records/deconstruction';
import { rangesNow } from '../../shared/renumbering';
import { countArtifactFiles } from './artifacts';
import { readBatchFlags } from './batchFlags';
import { buildLedger, type CoveringRun } from './buildLedger';
import { readAgentFinalMessage } from './finalMessage';
import { readLedger, writeLedger } from './ledgerFile';
import { bookRootPath, inBookTurn, isFolderName } from './library';
import { findReadBatches } from './readBatches';
import { readRuns, type StoredRun } from './runFiles';
import { readBookSummary, readManifest } from './sourcePackage';
import { readCrossAsset } from './uploadedFiles';

/** Ended without having done anything, and without a word about it. */
const isUnexplained = ({ phase, error, batches }: Pick<LedgerRun, 'phase' | 'error' | 'batches'>) =>
  !error && batches.completed === 0 && (phase === 'completed' || phase === 'failed');

async function withFailureReason(run: LedgerRun): Promise<LedgerRun> {
  const error = isUnexplained(run) && (await readAgentFinalMessage(run.runId));
  return error ? { ...run, error } : run;
}

const interruption = (completed: number, total: number) =>
  `应用重启后这次运行已中断，进度停在 ${completed}/${total} 批，需要重新开始。`;

async function describeRun(bookRoot: string, stored: StoredRun): Promise<LedgerRun> {
  const { status, config, formerScope, versionDir, startedAt, updatedAt } = stored;
  const { runId, phase, stage, error, gate, interrupted } = status;
  const total = status.totalBatches ?? 0;
  const completed = status.completedBatches ?? 0;
  const warnings = [
    ...(status.warnings ?? []),
    ...(interrupted ? [interruption(completed, total)] : []),
  ];
  return withFailureReason({
    runId,
    phase,
    ...(stage && { stage }),
    ...(error && { error }),
    ...(warnings.length > 0 && { warnings }),
    ...(interrupted && { interrupted }),
    updatedAt,
    ...(startedAt && { startedAt }),
    batches: {
      total,
      completed,
      passed: gate?.passed ?? 0,
      failed: gate?.failed ?? 0,
      partial: gate?.partial ?? 0,
      blockedBatchIds: gate?.blockedBatchIds ?? [],
    },
    assetIds: config?.assetIds ?? [],
    assetFingerprints: config?.assetFingerprints ?? {},
    ...(config && {
      taskId: config.taskId,
      scope: config.scope,
      processingProfile: config.processingProfile,
      focusDimensions: config.focusDimensions,
      ...(config.qualityOverride === true && { qualityOverride: true }),
    }),
    ...(formerScope && { formerScope }),
    ...(versionDir && {
      versionDir,
      artifactCount: await countArtifactFiles(join(bookRoot, versionDir)),
    }),
  });
}

/**
 * The chapters that need no other run: while it is at work those that it was asked for, then those that
 * it has read well. A run that broke off has written nothing of its chapters that an author could read.
 */
async function coveredBy(
  bookRoot: string,
  { status: { phase, interrupted }, config, versionDir, since }: StoredRun,
): Promise<readonly ChapterRange[]> {
  if (isActiveDeconstructionPhase(phase) && !interrupted)
    return config?.scope ? [config.scope] : [];
  if (phase !== 'completed' || !versionDir) return [];
  const flags = await readBatchFlags(join(bookRoot, versionDir));
  return flags.flatMap(({ status, chaptersCovered }) =>
    status === 'passed' && chaptersCovered ? rangesNow(chaptersCovered, since) : [],
  );
}

const describeRuns = (bookRoot: string, runs: readonly StoredRun[]): Promise<CoveringRun[]> =>
  Promise.all(
    runs.map(async (stored) => ({
      run: await describeRun(bookRoot, stored),
      covered: await coveredBy(bookRoot, stored),
    })),
  );

/** Puts the ledger together anew. A book that was never split has none. */
async function composeLedger(bookName: string): Promise<BookLedger | null> {
  const bookRoot = bookRootPath(bookName);
  const manifest = await readManifest(bookRoot);
  const summary = await readBookSummary(bookRoot, manifest);
  if (!summary) return null;
  const stored = await readRuns(bookRoot);
  const [source, previous, runs, read] = await Promise.all([
    readCrossAsset(bookRoot, manifest),
    readLedger(bookRoot),
    describeRuns(bookRoot, stored),
    findReadBatches(bookRoot, stored),
  ]);
  return buildLedger({
    bookName,
    title: summary.title,
    referenceBookId: rawTextOf(manifest.referenceBookId) || bookName,
    previous,
    now: new Date().toISOString(),
    totalChapters: summary.chapterCount,
    totalChars: summary.totalChars,
    source,
    runs,
    readBatches: read.map(({ from, to, processingProfile }) => ({ from, to, processingProfile })),
  });
}

/** Writes the ledger anew; only inside the book's turn. */
export async function rebuildLedger(bookName: string): Promise<BookLedger | null> {
  const ledger = await composeLedger(bookName);
  // It can be made again at any time: whoever caused the change must not fail for it.
  if (ledger) await writeLedger(bookRootPath(bookName), ledger).catch(() => {});
  return ledger;
}

/** The ledger as it stands; a crash may have left a book without one, and older versions told other things in it. */
export async function currentLedger(bookName: string): Promise<BookLedger | null> {
  const ledger = await readLedger(bookRootPath(bookName));
  return ledger?.deconstruction.readBatches ? ledger : composeLedger(bookName);
}

export const syncLedger = async (bookName: string): Promise<BookLedger | null> => {
  bookRootPath(bookName);
  return inBookTurn(bookName, () => rebuildLedger(bookName));
};

/** For a page: with a reason for runs that ended without one. */
export async function readBookLedger(bookName: string): Promise<BookLedger | null> {
  if (!isFolderName(bookName)) return null;
  const ledger = await currentLedger(bookName);
  if (!ledger) return null;
  const { deconstruction } = ledger;
  const runs = await Promise.all(deconstruction.runs.map(withFailureReason));
  return { ...ledger, deconstruction: { ...deconstruction, runs } };
}

import { join } from 'node:path';
import { rawTextOf } from '../../shared/jsonValues';
import type { BookLedger, LedgerRun } from '../../shared/records/bookLedger';
import type { ChapterRange } from '../../shared/records/deconstruction';
import { countArtifactFiles } from './artifacts';
import { readBatchFlags } from './batchFlags';
import { buildLedger, type CoveringRun } from './buildLedger';
import { readAgentFinalMessage } from './finalMessage';
import { readLedger, writeLedger } from './ledgerFile';
import { bookRootPath, inBookTurn, isFolderName } from './library';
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
  const { status, config, versionDir, startedAt, updatedAt } = stored;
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
    ...(versionDir && {
      versionDir,
      artifactCount: await countArtifactFiles(join(bookRoot, versionDir)),
    }),
  });
}

/** A run that broke off covers the batches that it has finished well, and nothing else. */
async function coveredBy(
  bookRoot: string,
  { status, config, versionDir }: StoredRun,
): Promise<readonly ChapterRange[]> {
  const hasBrokenOff =
    status.interrupted || status.phase === 'cancelled' || status.phase === 'failed';
  if (!hasBrokenOff) return config?.scope ? [config.scope] : [];
  if (!versionDir) return [];
  const flags = await readBatchFlags(join(bookRoot, versionDir));
  return flags.flatMap(({ status: outcome, chaptersCovered }) =>
    outcome === 'passed' && chaptersCovered ? [chaptersCovered] : [],
  );
}

async function collectLedgerRuns(bookRoot: string): Promise<CoveringRun[]> {
  const runs: CoveringRun[] = [];
  for (const stored of await readRuns(bookRoot)) {
    const [run, covered] = await Promise.all([
      describeRun(bookRoot, stored),
      coveredBy(bookRoot, stored),
    ]);
    runs.push({ run, covered });
  }
  return runs;
}

/** Writes the ledger anew; only inside the book's turn. A book that was never split has none. */
export async function rebuildLedger(bookName: string): Promise<BookLedger | null> {
  const bookRoot = bookRootPath(bookName);
  const manifest = await readManifest(bookRoot);
  const summary = await readBookSummary(bookRoot, manifest);
  if (!summary) return null;
  const [source, previous, runs] = await Promise.all([
    readCrossAsset(bookRoot, manifest),
    readLedger(bookRoot),
    collectLedgerRuns(bookRoot),
  ]);
  const ledger = buildLedger({
    bookName,
    title: summary.title,
    referenceBookId: rawTextOf(manifest.referenceBookId) || bookName,
    previous,
    now: new Date().toISOString(),
    totalChapters: summary.chapterCount,
    totalChars: summary.totalChars,
    source,
    runs,
  });
  // It can be made again at any time: whoever caused the change must not fail for it.
  await writeLedger(bookRoot, ledger).catch(() => {});
  return ledger;
}

export const syncLedger = async (bookName: string): Promise<BookLedger | null> => {
  bookRootPath(bookName);
  return inBookTurn(bookName, () => rebuildLedger(bookName));
};

/** The ledger as it stands, with a reason for runs that ended without one. */
export async function readBookLedger(bookName: string): Promise<BookLedger | null> {
  if (!isFolderName(bookName)) return null;
  const ledger = await readLedger(bookRootPath(bookName));
  if (!ledger) return null;
  const { deconstruction } = ledger;
  const runs = await Promise.all(deconstruction.runs.map(withFailureReason));
  return { ...ledger, deconstruction: { ...deconstruction, runs } };
}

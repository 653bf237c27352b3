import { readFile, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import type { ReadBatch } from '../../shared/records/bookLedger';
import type { ChapterRange } from '../../shared/records/deconstruction';
import { type Renumbering, wholeNow } from '../../shared/renumbering';
import { BATCHES, FLAG_ENDING, readBatchFlags } from './batchFlags';
import type { PlannedBatch } from './batchPlan';
import { INDEX_FILE } from './library';
import { renumbered } from './renumbering';
import type { StoredRun } from './runFiles';
import { holdsText } from './textFiles';
import { chapterNo } from './versionDirs';
import { ensureLibraryDirectory, toDocument, writeLibraryFile } from './writeFailures';

/** A batch that a run has read well, and where it lies. */
interface KeptBatch extends ReadBatch {
  readonly batchId: string;
  /** What the agent has found in its chapters. */
  readonly archive: string;
  /** What has become of the chapter numbers in it. */
  readonly since: readonly Renumbering[];
}

export const changedAt = (path: string): Promise<number> =>
  stat(path).then(
    ({ mtimeMs }) => mtimeMs,
    () => Number.NaN,
  );

/** A new split leaves the chapters that it finds as they were their time. */
export async function areAsRead(
  bookRoot: string,
  { from, to }: ChapterRange,
  readAt: number,
): Promise<boolean> {
  const chapters = Array.from({ length: to - from + 1 }, (_, index) => from + index);
  const times = await Promise.all(
    chapters.map((number) => changedAt(join(bookRoot, 'chapters', `ch${chapterNo(number)}.txt`))),
  );
  return times.every((time) => time <= readAt);
}

/** What the runs of a book have read well, as long as the same chapters stand there now. */
export async function findReadBatches(
  bookRoot: string,
  runs: readonly StoredRun[],
): Promise<KeptBatch[]> {
  const splitAt = await changedAt(join(bookRoot, INDEX_FILE));
  const found = new Map<string, KeptBatch>();
  for (const { config, versionDir, since } of runs) {
    if (!config || !versionDir) continue;
    for (const flag of await readBatchFlags(join(bookRoot, versionDir))) {
      const { status, chaptersCovered, batchId, path } = flag;
      const { processingProfile = config.processingProfile } = flag;
      if (status !== 'passed' || !chaptersCovered) continue;
      const range = wholeNow(chaptersCovered, since);
      if (!range) continue;
      const archive = join(dirname(path), `${basename(path, FLAG_ENDING)}.md`);
      const readAt = await changedAt(path);
      const isValid = readAt >= splitAt || (await areAsRead(bookRoot, range, readAt));
      if (!isValid || !(await holdsText(archive))) continue;
      // A run that took it over has it as well.
      const key = [range.from, range.to, processingProfile].join();
      found.set(key, { ...range, processingProfile, batchId, archive, since });
    }
  }
  return [...found.values()];
}

/** The name of a batch is also the title of what was found in it. */
const renamed = (text: string, from: string, to: string) =>
  text.startsWith(`# ${from}\n`) ? `# ${to}${text.slice(from.length + 2)}` : text;

/**
 * Lays the batches of a plan that were read before into the folder of a new run: its agent passes over
 * those that it finds there. Answers whether these are all.
 */
export async function takeOverBatches(
  versionDir: string,
  plan: readonly PlannedBatch[],
  kept: readonly KeptBatch[],
): Promise<boolean> {
  const action = '沿用已读批次';
  const folder = join(versionDir, BATCHES);
  let isAll = true;
  for (const { batchId, from, to } of plan) {
    const batch = kept.find((one) => one.from === from && one.to === to);
    const text = batch && (await readFile(batch.archive, 'utf8').catch(() => undefined));
    if (!text) {
      isAll = false;
      continue;
    }
    await ensureLibraryDirectory(folder, action);
    await writeLibraryFile(
      join(folder, `${batchId}.md`),
      renamed(renumbered(text, batch.since), batch.batchId, batchId),
      action,
    );
    const { processingProfile } = batch;
    const flag = { batchId, status: 'passed', chaptersCovered: [from, to], processingProfile };
    await writeLibraryFile(join(folder, `${batchId}${FLAG_ENDING}`), toDocument(flag), action);
  }
  return isAll;
}

import { join } from 'node:path';
import { PROFILES } from '../../shared/bookBatches';
import { isRecord, listOf, rawTextOf } from '../../shared/jsonValues';
import type { ChapterRange, ProcessingProfile } from '../../shared/records/deconstruction';
import { readJsonFile } from '../disk/jsonFiles';
import { walkDir } from './walkDir';

/** What the agent leaves when it has finished a batch. */
export interface BatchCompletionFlag {
  readonly batchId: string;
  readonly status: string;
  readonly chaptersCovered?: ChapterRange;
  /** How closely it was read, where another run has read it. */
  readonly processingProfile?: ProcessingProfile;
  /** Where it lies. */
  readonly path: string;
}

/** In the folder of a run's results. */
export const BATCHES = '_temp/batches';
export const FLAG_ENDING = '.批次完成标志.json';

function coveredBy(value: unknown): ChapterRange | undefined {
  const numbers = listOf(value).map(Number);
  const [from, to = from] = [numbers[0], numbers.at(-1)];
  return from !== undefined && to !== undefined && from <= to ? { from, to } : undefined;
}

/** The chapters that a batch was given stand in its name, as in "B2_ch031-060". */
function givenTo(batchId: string): ChapterRange | undefined {
  const [, from, to] = /^B\d+_ch(\d+)-(\d+)$/.exec(batchId) ?? [];
  return from && to ? { from: Number(from), to: Number(to) } : undefined;
}

/** A model may note any numbers: a batch has read no more than it was given, and less where they say so. */
function weigh(status: string, given?: ChapterRange, noted?: ChapterRange) {
  const isShort = given && noted && (noted.from > given.from || noted.to < given.to);
  const chaptersCovered = given ?? noted;
  return {
    status: isShort && status === 'passed' ? 'partial' : status,
    ...(chaptersCovered && { chaptersCovered }),
  };
}

/** The finished batches of a run, from the folder of its results. */
export async function readBatchFlags(versionDir: string): Promise<BatchCompletionFlag[]> {
  const folder = join(versionDir, BATCHES);
  const files = (await walkDir(folder)).filter(({ name }) => name.endsWith('.json'));
  const paths = files.map(({ path }) => join(folder, path));
  const flags = await Promise.all(paths.map(readJsonFile));
  return paths.flatMap((path, index) => {
    const flag = flags[index];
    if (!isRecord(flag) || typeof flag.status !== 'string') return [];
    const batchId = rawTextOf(flag.batchId);
    const found = weigh(flag.status, givenTo(batchId), coveredBy(flag.chaptersCovered));
    const processingProfile = PROFILES.find((profile) => profile === flag.processingProfile);
    return [{ path, batchId, ...found, ...(processingProfile && { processingProfile }) }];
  });
}

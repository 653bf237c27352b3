import { join } from 'node:path';
import { isRecord, listOf, rawTextOf } from '../../shared/jsonValues';
import type { ChapterRange } from '../../shared/records/deconstruction';
import { readJsonFile } from '../disk/jsonFiles';
import { walkDir } from './walkDir';

/** What the agent leaves when it has finished a batch. */
export interface BatchCompletionFlag {
  readonly batchId: string;
  readonly status: string;
  readonly chaptersCovered?: ChapterRange;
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

/** The finished batches of a run, from the folder of its results. */
export async function readBatchFlags(versionDir: string): Promise<BatchCompletionFlag[]> {
  const folder = join(versionDir, BATCHES);
  const files = (await walkDir(folder)).filter(({ name }) => name.endsWith('.json'));
  const paths = files.map(({ path }) => join(folder, path));
  const flags = await Promise.all(paths.map(readJsonFile));
  return paths.flatMap((path, index) => {
    const flag = flags[index];
    if (!isRecord(flag) || typeof flag.status !== 'string') return [];
    const chaptersCovered = coveredBy(flag.chaptersCovered);
    const batchId = rawTextOf(flag.batchId);
    return [{ path, batchId, status: flag.status, ...(chaptersCovered && { chaptersCovered }) }];
  });
}

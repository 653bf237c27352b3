import { join } from 'node:path';
import { BATCH_SIZES, cutAroundRead } from '../../shared/bookBatches';
import { isRecord, type JsonRecord, listOf } from '../../shared/jsonValues';
import type {
  ChapterRange,
  ProcessingProfile,
  TokenEstimate,
} from '../../shared/records/deconstruction';
import { readJsonFile } from '../disk/jsonFiles';
import { finiteOr0 } from './cleaningSummary';
import { BATCH_PLAN_FILE, INDEX_FILE } from './library';
import { readPackageFile } from './sourcePackage';
import { chapterRangeSuffix } from './versionDirs';

/** Pages of other versions may name a profile that this one does not know. */
const batchSizeForProfile = (profile: ProcessingProfile): number =>
  BATCH_SIZES[profile] ?? BATCH_SIZES.standard;

/** Between six and ten tokens go into ten characters. */
const TOKENS_PER_CHAR = 0.8;

export interface PlannedBatch extends ChapterRange {
  readonly batchId: string;
  readonly volumeNo: number;
  readonly chapterCount: number;
}

const chapterNo = (chapter: JsonRecord) => finiteOr0(chapter.globalNo);

async function chaptersIn(bookRoot: string, scope?: ChapterRange): Promise<readonly JsonRecord[]> {
  const path = join(bookRoot, INDEX_FILE);
  const index = await readJsonFile(path);
  if (!isRecord(index)) throw new Error(`合并章节索引不存在：${path}`);
  const chapters = listOf(index.chapters).filter(isRecord);
  if (!scope) return chapters;
  return chapters.filter((chapter) => {
    const number = chapterNo(chapter);
    return number >= scope.from && number <= scope.to;
  });
}

/** What reading the chapters will cost, about. */
export async function estimateTokens(
  bookRoot: string,
  scope?: ChapterRange,
  profile: ProcessingProfile = 'standard',
): Promise<TokenEstimate> {
  const chapters = await chaptersIn(bookRoot, scope);
  const chars = chapters.reduce((sum, chapter) => sum + finiteOr0(chapter.chars), 0);
  return {
    estimatedTokens: Math.ceil(chars * TOKENS_PER_CHAR),
    batchCount: Math.ceil(chapters.length / batchSizeForProfile(profile)),
    chaptersInScope: chapters.length,
  };
}

interface Slice extends ChapterRange {
  readonly volumeNo: unknown;
}

const planned = ({ volumeNo, ...range }: Slice, index: number): PlannedBatch => ({
  batchId: `B${index + 1}_${chapterRangeSuffix(range).slice(1)}`,
  volumeNo: finiteOr0(volumeNo),
  ...range,
  chapterCount: Math.max(0, range.to - range.from + 1),
});

/** The splitter's own plan for a profile, cut to the scope; none where it has made none. */
async function readScriptBatchPlan(
  bookRoot: string,
  profile: ProcessingProfile,
  scope: ChapterRange,
): Promise<readonly Slice[]> {
  const { tiers } = await readPackageFile(bookRoot, BATCH_PLAN_FILE);
  const tier = isRecord(tiers) ? tiers[profile] : undefined;
  const batches = listOf(isRecord(tier) ? tier.batches : undefined).filter(isRecord);
  return batches
    .map(({ fromGlobalNo, toGlobalNo, volumeNos }) => {
      const from = finiteOr0(fromGlobalNo);
      const to = finiteOr0(toGlobalNo) || from;
      return {
        from: Math.max(from, scope.from),
        to: Math.min(to, scope.to),
        volumeNo: listOf(volumeNos)[0],
      };
    })
    .filter(({ from, to }) => from <= to);
}

function sliceChapters(chapters: readonly JsonRecord[], size: number): readonly Slice[] {
  return Array.from({ length: Math.ceil(chapters.length / size) }, (_, index) => {
    const slice = chapters.slice(index * size, (index + 1) * size);
    const [first = {}, last = first] = [slice[0], slice.at(-1)];
    return { from: chapterNo(first), to: chapterNo(last), volumeNo: first.volumeNo };
  });
}

/** The batches of a run, in order. Those that were read before stay as they were. */
export async function planBatches(
  bookRoot: string,
  scope: ChapterRange,
  profile: ProcessingProfile,
  read: readonly ChapterRange[] = [],
): Promise<readonly PlannedBatch[]> {
  const chapters = await chaptersIn(bookRoot, scope);
  const made = await readScriptBatchPlan(bookRoot, profile, scope);
  const slices = made.length > 0 ? made : sliceChapters(chapters, batchSizeForProfile(profile));
  const cut = ({ from, to }: ChapterRange) =>
    slices
      .map((slice) => ({ from: Math.max(from, slice.from), to: Math.min(to, slice.to) }))
      .filter((part) => part.from <= part.to);
  const volumeAt = (number: number) =>
    slices.find(({ from, to }) => number >= from && number <= to);
  return cutAroundRead(scope, read, cut)
    .map((batch) => ({ ...batch, volumeNo: volumeAt(batch.from)?.volumeNo }))
    .map(planned);
}

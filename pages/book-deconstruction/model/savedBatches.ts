import { readCloselyEnough } from '../../../shared/bookBatches';
import { mergeRanges } from '../../../shared/chapterRanges';
import { sumOf } from '../../../shared/numbers';
import type { BookLedger } from '../../../shared/records/bookLedger';
import type { ChapterRange } from '../../../shared/records/deconstruction';
import { countChapters } from './chapters';
import { rangeListText } from './coverageTexts';
import type { DraftPlan } from './setup';

/** The batches that earlier runs have read: a run takes over those that are the same in its own plan. */
const batchesTakenOver = (
  { parts, profile }: Pick<DraftPlan, 'parts' | 'profile'>,
  ledger: BookLedger | null,
): readonly ChapterRange[] => {
  const read = readCloselyEnough(ledger?.deconstruction.readBatches ?? [], profile);
  return parts.filter(({ from, to }) =>
    read.some((batch) => batch.from === from && batch.to === to),
  );
};

/** What a draft need not read again, in chapters, batches and words. */
export function estimateReuse(plan: DraftPlan, ledger: BookLedger | null) {
  const { chapters, scope } = plan;
  const taken = batchesTakenOver(plan, ledger);
  const savedBatches = taken.length;
  const reusable = sumOf(taken, (batch) => countChapters(chapters, batch));
  const ranges = rangeListText(mergeRanges(taken));
  const known =
    taken.length > 0
      ? `范围内${ranges}已读过，直接复用（少 ${savedBatches} 批）`
      : '本次范围没有可复用的已拆章节，按首拆处理';
  return {
    reusable,
    added: scope.chapterCount - reusable,
    savedBatches,
    text: ledger?.source.totalChapters && scope.chapterCount > 0 ? known : '—',
  };
}

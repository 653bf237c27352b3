import type { BookLedger } from '../../../shared/records/bookLedger';
import type { ChapterScope, DeconstructionDraft } from './records';
import { batchSizeForSpeed, type DraftPlan } from './setup';

/** What a draft takes over from the record that it builds on. */
export function estimateReuse(
  { speed }: Pick<DeconstructionDraft, 'speed'>,
  { scope: { start, end, chapterCount } }: DraftPlan,
  base: ChapterScope | undefined,
) {
  if (chapterCount === 0) return { reusable: 0, added: 0, savedBatches: 0 };
  const shared = base ? Math.min(end, base.end) - Math.max(start, base.start) + 1 : 0;
  const reusable = Math.max(0, shared);
  return {
    reusable,
    added: Math.max(0, chapterCount - reusable),
    savedBatches: Math.ceil(reusable / batchSizeForSpeed(speed)),
  };
}

/** How many chapters from the first on have been taken apart without a gap. */
export function coveredPrefix(ledger: BookLedger | null): number {
  if (!ledger) return 0;
  const [gap] = ledger.deconstruction.uncoveredRanges;
  return gap ? Math.max(0, gap.from - 1) : ledger.source.totalChapters;
}

/** What a draft need not do again, in batches and in words. */
export function reuseFromLedger(
  { speed }: Pick<DeconstructionDraft, 'speed'>,
  { scope: { start, end, chapterCount } }: DraftPlan,
  ledger: BookLedger | null,
): { readonly savedBatches: number; readonly text: string } {
  if (!ledger?.source.totalChapters || chapterCount === 0) return { savedBatches: 0, text: '—' };
  const covered = coveredPrefix(ledger);
  const batchesOf = (chapters: number) => Math.ceil(chapters / batchSizeForSpeed(speed));
  const lastCovered = Math.min(end, covered);
  if (lastCovered >= start) {
    const savedBatches = batchesOf(lastCovered - start + 1);
    const text = `范围内第 ${start}–${lastCovered} 章已拆，直接复用（等效少 ${savedBatches} 批）`;
    return { savedBatches, text };
  }
  if (covered === 0) return { savedBatches: 0, text: '本次范围没有可复用的已拆章节，按首拆处理' };
  const savedBatches = batchesOf(covered);
  return {
    savedBatches,
    text: `第 1–${covered} 章已拆，本次从第 ${start} 章续拆，不重复处理（等效少 ${savedBatches} 批）`,
  };
}

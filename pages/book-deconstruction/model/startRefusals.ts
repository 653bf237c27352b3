/*
 * Decides whether a draft may start, by returning the text of the first check that fails, or
 * undefined if none does. The checks run from the book through its volumes and the range to the
 * focus and the quality of the split, and their order decides which text the author sees. The plan
 * must have been made from the same draft and book.
 */
import { failedVolumes, hasWriteDeniedVolume, isBookAnalysing, isSplitDoubtful } from './bookState';
import type { DeconstructionDraft, ReferenceBook } from './records';
import { type DraftPlan, MIN_RANGE_CHAPTERS } from './setup';

/** Why a draft cannot start yet: the first thing that the author has to do. */
export function validateDraft(
  draft: DeconstructionDraft,
  book: ReferenceBook | null,
  { total, first, last, scope }: DraftPlan,
): string | undefined {
  if (!book) return '请先选择参考书';
  if (book.assets.length === 0) return '请先为参考书上传 TXT';
  if (isBookAnalysing(book)) return '资产仍在分析中，完成后可开始';
  if (failedVolumes(book).length > 0) {
    return hasWriteDeniedVolume(book)
      ? '参考书目录写不进去（应用没有写入权限），请先解决目录权限'
      : '有分卷解析失败，请先重试或移除后再开始';
  }
  if (total === 0) return '请先选择参考书资产';
  if (!draft.taskName.trim()) return '请填写拆解名';
  // The fields are checked as entered, because the plan has already corrected them: a count of 2.5
  // has a valid scope of 2 chapters there.
  const { range, firstCount, startChapter, endChapter } = draft;
  if (
    range === 'first' &&
    !(Number.isInteger(firstCount) && firstCount >= 1 && firstCount <= total)
  ) {
    return `所选资产共 ${total} 章，请调整拆解范围`;
  }
  const isOrdered = first <= startChapter && startChapter <= endChapter && endChapter <= last;
  const isWhole = Number.isInteger(startChapter) && Number.isInteger(endChapter);
  if (range === 'custom' && !(isOrdered && isWhole)) {
    return `章节范围必须在第 ${first}–${last} 章之间`;
  }
  if (!draft.rangeConfirmed) return '请先选择拆解的章节范围';
  if (draft.focus.length === 0) return '请至少选择一个拆书重点';
  if (scope.chapterCount < MIN_RANGE_CHAPTERS) {
    return `本次范围 ${scope.chapterCount} 章，少于 ${MIN_RANGE_CHAPTERS} 章`;
  }
  if (isSplitDoubtful(book) && !draft.qualityOverride) {
    return '分章可能不准，请先核对章节清单；确认无误可勾选「仍然强行拆解」继续';
  }
  return undefined;
}

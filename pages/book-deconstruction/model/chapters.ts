import { sumOf } from '../../../shared/numbers';
import type { LedgerSourceFile } from '../../../shared/records/bookLedger';
import type { ChapterRange } from '../../../shared/records/deconstruction';
import type { ChapterAnchor, DeconstructionRecord, ReferenceBook } from './records';

/** The chapters of one volume, by their numbers in the whole book. */
export interface ChapterSpan extends ChapterRange {
  readonly assetId: string;
  readonly volumeName: string;
  /** The place of the volume in the author's order, from 1. */
  readonly volumeOrdinal: number;
}

/**
 * The chapters of a book in the order of their numbers. What the library has split keeps its numbers
 * until it is split again, wherever the author moves a volume: they are what a run goes by. Volumes that
 * it does not know yet are counted on behind them.
 */
export function buildChapterList(
  book: ReferenceBook | null,
  files: readonly LedgerSourceFile[] = [],
): readonly ChapterSpan[] {
  const known = new Map(
    files
      .filter(({ state, fromGlobalNo }) => state === 'active' && fromGlobalNo > 0)
      .map((file) => [file.assetId, file]),
  );
  let last = Math.max(0, ...Array.from(known.values(), ({ toGlobalNo }) => toGlobalNo));
  const spans = (book?.assets ?? []).map(({ assetId, volumeName, chapterCount }, index) => {
    const file = known.get(assetId);
    const from = file?.fromGlobalNo ?? last + 1;
    const to = file?.toGlobalNo ?? last + chapterCount;
    if (!file) last = to;
    return { assetId, volumeName, volumeOrdinal: index + 1, from, to };
  });
  return spans.filter(({ from, to }) => to >= from).sort((a, b) => a.from - b.from);
}

export const chosenChapters = (
  chapters: readonly ChapterSpan[],
  assetIds: readonly string[],
): readonly ChapterSpan[] => chapters.filter(({ assetId }) => assetIds.includes(assetId));

/** How many of the chapters lie in a range. */
export const countChapters = (
  chapters: readonly ChapterRange[],
  { from, to }: ChapterRange = { from: 1, to: Number.POSITIVE_INFINITY },
): number =>
  sumOf(chapters, (span) => Math.max(0, Math.min(span.to, to) - Math.max(span.from, from) + 1));

/** The number of the chapter at a place, counted from 1; 0 when there are not so many. */
export function chapterAt(chapters: readonly ChapterRange[], place: number): number {
  let left = place;
  for (const { from, to } of chapters) {
    const count = to - from + 1;
    if (left <= count) return from + left - 1;
    left -= count;
  }
  return 0;
}

export function anchorOf(chapters: readonly ChapterSpan[], index: number): ChapterAnchor | null {
  const span = chapters.find(({ from, to }) => index >= from && index <= to);
  if (!span) return null;
  const { volumeOrdinal, volumeName, from } = span;
  return { index, volumeOrdinal, volumeIndex: index - from + 1, volumeName };
}

const chapterAnchorText = ({ index, volumeOrdinal, volumeIndex }: ChapterAnchor): string =>
  `第 ${index} 章（第 ${volumeOrdinal} 卷 · 卷内第 ${volumeIndex} 章）`;

/** The first and the last chapter that a run has read; nothing where they are not known. */
export const anchorsOf = ({ firstChapter, lastChapter }: DeconstructionRecord): string =>
  firstChapter && lastChapter
    ? `${chapterAnchorText(firstChapter)} 至 ${chapterAnchorText(lastChapter)}`
    : '';

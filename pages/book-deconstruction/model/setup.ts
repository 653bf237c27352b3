/*
 * Turns what an author enters for a deconstruction into concrete chapters and batches. `planDraft`
 * is the centre: it lists the chapters of the chosen volumes, brings the entered range into bounds
 * and cuts it into batches, taking account of what a ledger says was read. The estimates, the
 * request and the fitting functions work from that plan, so it has to be computed again whenever
 * one of the fields in `CHOICE` changes. The functions hold no state and return new drafts or
 * parts of drafts instead of changing the one they get.
 */
import {
  BATCH_SIZES,
  cutAroundRead,
  cutIntoBatches,
  readCloselyEnough,
} from '../../../shared/bookBatches';
import { listOf } from '../../../shared/jsonValues';
import { clamp, sumOf } from '../../../shared/numbers';
import type { BookLedger } from '../../../shared/records/bookLedger';
import {
  type ChapterRange,
  type DeconstructionRequestConfig,
  FOCUS_DIMENSION_LABELS,
  type FocusDimension,
  type ProcessingProfile,
} from '../../../shared/records/deconstruction';
import {
  buildChapterList,
  type ChapterSpan,
  chapterAt,
  chosenChapters,
  countChapters,
} from './chapters';
import type { ChapterScope, DeconstructionDraft, ReferenceBook } from './records';

/** Fewer give an empty frame and no result. */
export const MIN_RANGE_CHAPTERS = 20;

/**
 * The base for a reset and for reading a stored draft, so a field that is missing there takes its
 * value from here. The range starts unconfirmed, which `validateDraft` refuses until the author
 * has chosen.
 */
export const DEFAULT_DRAFT: DeconstructionDraft = {
  bookId: '',
  taskName: '',
  assetIds: [],
  focus: [],
  range: 'all',
  rangeConfirmed: false,
  firstCount: MIN_RANGE_CHAPTERS,
  startChapter: 1,
  endChapter: 1,
  speed: 'standard',
  taskId: null,
  baseRecordId: null,
  runKind: 'initial',
  step: 'setup',
  progress: 0,
  qualityOverride: false,
};

/** Only what the page can deal with, each once. */
export const focusLabels = (value: unknown): readonly FocusDimension[] => {
  // Typed as unknown so that `includes` accepts any value; with the literal label type the
  // compiler would reject the check.
  const labels: readonly unknown[] = FOCUS_DIMENSION_LABELS;
  const isLabel = (label: unknown): label is FocusDimension => labels.includes(label);
  return [...new Set(listOf(value).filter(isLabel))];
};

/** All that decides which chapters a draft means. */
export const CHOICE = [
  'assetIds',
  'range',
  'firstCount',
  'startChapter',
  'endChapter',
  'speed',
] as const satisfies readonly (keyof DeconstructionDraft)[];
/**
 * Derived from the list, so `planDraft` cannot read a draft field that `CHOICE` does not name.
 */
type ChapterChoice = Pick<DeconstructionDraft, (typeof CHOICE)[number]>;

/** What a draft means for its book. */
export interface DraftPlan {
  readonly chapters: readonly ChapterSpan[];
  /** How many there are to choose from, and the first and the last number among them. */
  readonly total: number;
  readonly first: number;
  readonly last: number;
  readonly scope: ChapterScope;
  readonly profile: ProcessingProfile;
  /** What the agent reads at a time. */
  readonly parts: readonly ChapterRange[];
  /** At least 1, also for an empty scope. */
  readonly batches: number;
}

/** The whole part of what stands in a field. */
const whole = (value: number, fallback: number) => Math.trunc(value) || fallback;

/** Wrong values are only brought into bounds here; `validateDraft` refuses them. */
function resolveDraftScope(
  { range, firstCount, startChapter, endChapter }: ChapterChoice,
  chapters: readonly ChapterSpan[],
): ChapterScope {
  // Counts chapters that exist in the chosen volumes. Their numbers may have holes, so positions
  // are turned into chapter numbers with `chapterAt` and not by adding.
  const total = countChapters(chapters);
  if (total === 0) return { start: 0, end: 0, chapterCount: 0 };
  const first = chapterAt(chapters, 1);
  const last = chapterAt(chapters, total);
  if (range === 'all') return { start: first, end: last, chapterCount: total };
  if (range === 'first') {
    // An empty or unreadable count falls back to 1, and 2.5 becomes 2. With chapters 1–120 and
    // 217–240 chosen, a count of 130 ends at chapter 226.
    const chapterCount = clamp(whole(firstCount, 1), 1, total);
    return { start: first, end: chapterAt(chapters, chapterCount), chapterCount };
  }
  // The start is settled first because it is the lower bound of the end: 50 to 10 becomes 50 to
  // 50, so the range cannot run backwards.
  const start = clamp(whole(startChapter, first), first, last);
  const end = clamp(whole(endChapter, start), start, last);
  return { start, end, chapterCount: countChapters(chapters, { from: start, to: end }) };
}

/**
 * Works without a book or a ledger too: with no chapters the scope is all zeros and there are no
 * parts. The speed 'detailed' selects the profile 'deep' and any other speed 'standard'; the
 * profile decides both the batch size and which earlier batches count as read closely enough.
 */
export function planDraft(
  draft: ChapterChoice,
  book: ReferenceBook | null,
  ledger?: BookLedger | null,
): DraftPlan {
  const chapters = chosenChapters(buildChapterList(book, ledger?.source.files), draft.assetIds);
  const total = countChapters(chapters);
  const scope = resolveDraftScope(draft, chapters);
  const profile = draft.speed === 'detailed' ? 'deep' : 'standard';
  const range = { from: scope.start, to: scope.end };
  const read = readCloselyEnough(ledger?.deconstruction.readBatches ?? [], profile);
  const cut = (unread: ChapterRange) => cutIntoBatches(unread, BATCH_SIZES[profile]);
  // An empty scope is 0 to 0, which would otherwise be cut as if it were a range of chapters.
  const parts = scope.chapterCount > 0 ? cutAroundRead(range, read, cut) : [];
  return {
    chapters,
    total,
    first: chapterAt(chapters, 1),
    last: chapterAt(chapters, total),
    scope,
    profile,
    parts,
    batches: Math.max(1, parts.length),
  };
}

/** The words and batches that lie ahead, both 0 without a chapter. */
export function estimateDraftWork(
  { assetIds }: ChapterChoice,
  book: ReferenceBook | null,
  { total, scope, batches }: DraftPlan,
) {
  if (!book || scope.chapterCount === 0) return { words: 0, batches: 0 };
  const chosen = book.assets.filter(({ assetId }) => assetIds.includes(assetId));
  const words = sumOf(chosen, ({ wordCount }) => wordCount);
  // Takes the average over the chosen volumes, not the words of the chapters in range: 648,000
  // words in 216 chapters give 123,000 for 41. `total` cannot be 0 here, since the scope would
  // then be empty and the function has returned.
  return { words: Math.round((words * scope.chapterCount) / total), batches };
}

/**
 * The chapter numbers come from the plan, where they are already within bounds, and not from the
 * fields of the draft.
 */
export const buildRequestConfig = (
  { focus, speed, qualityOverride }: DeconstructionDraft,
  { scope }: DraftPlan,
): DeconstructionRequestConfig => ({
  scope: { type: 'chapters', from: scope.start, to: scope.end },
  focusDimensions: focus,
  processingProfile: speed,
  qualityOverride,
});

export const defaultTaskName = (book: ReferenceBook | null): string =>
  book ? `${book.title} · 拆解` : '';

export function volumeSelectionLabels(
  { assets }: ReferenceBook,
  assetIds: readonly string[],
): readonly string[] {
  // Numbers follow the place in the book, not the order of selection. Ids that the book no longer
  // has are passed over, so a selection made up of those reads as if nothing were chosen.
  const chosen = assets.flatMap(({ assetId }, index) =>
    assetIds.includes(assetId) ? [`第 ${index + 1} 卷`] : [],
  );
  if (chosen.length === 0) return ['待选择资产'];
  return chosen.length === assets.length ? ['全书'] : chosen;
}

export const assetIdsOf = ({ assets }: ReferenceBook): readonly string[] =>
  assets.map(({ assetId }) => assetId);

/**
 * Selects all volumes and fits the fields to the book: with 12 chapters `firstCount` is 12 instead
 * of 20. A book that has no chapters yet still gets 1 in both fields.
 */
export function resetDraftForBook(book: ReferenceBook): DeconstructionDraft {
  const total = sumOf(book.assets, ({ chapterCount }) => chapterCount);
  return {
    ...DEFAULT_DRAFT,
    bookId: book.id,
    taskName: defaultTaskName(book),
    assetIds: assetIdsOf(book),
    firstCount: clamp(MIN_RANGE_CHAPTERS, 1, Math.max(1, total)),
    endChapter: Math.max(1, total),
  };
}

/**
 * Keeps unfinished entries when the author comes back to the same book; another book or another
 * step starts afresh.
 */
export const draftOnEnterSetup = (
  draft: DeconstructionDraft,
  book: ReferenceBook,
): DeconstructionDraft =>
  draft.bookId === book.id && draft.step === 'setup' ? draft : resetDraftForBook(book);

/** Fits the range to the chapters that a new split has found; what the author confirmed stays. */
export function reconcileDraftAfterAnalysis(
  draft: DeconstructionDraft,
  { total, first, last }: DraftPlan,
): DeconstructionDraft {
  if (total === 0) return draft;
  const keeps = (range: DeconstructionDraft['range']) =>
    draft.rangeConfirmed && draft.range === range;
  const firstCount = keeps('first') ? whole(draft.firstCount, 1) : MIN_RANGE_CHAPTERS;
  // Kept numbers are still clamped, as the new split may have found fewer chapters: a confirmed
  // 1–90 becomes 1–80 if the last chapter is now 80.
  const startChapter = keeps('custom')
    ? clamp(whole(draft.startChapter, first), first, last)
    : first;
  const endChapter = keeps('custom')
    ? clamp(whole(draft.endChapter, startChapter), startChapter, last)
    : last;
  return { ...draft, firstCount: clamp(firstCount, 1, total), startChapter, endChapter };
}

/**
 * A gap that is too small to be a run of its own takes whole batches along, before it and else behind it:
 * those that were read are not read again.
 */
function widenGap(gap: ChapterRange, { first, last, profile }: DraftPlan): ChapterRange {
  if (gap.to - gap.from + 1 >= MIN_RANGE_CHAPTERS) return gap;
  // Cut from the first chapter on, with the batch size of the plan, so that the widened gap begins
  // and ends where batches of a full run do.
  const batches = cutIntoBatches({ from: first, to: last }, BATCH_SIZES[profile]);
  // Grows the gap to whole batches at both ends: in thirties, 55–65 becomes 31–90. The defaults
  // hold when no batch reaches that far.
  const { from = first } = batches.findLast((batch) => batch.from <= gap.from) ?? {};
  const { to = last } = batches.find((batch) => batch.to >= gap.to) ?? {};
  if (to - from + 1 >= MIN_RANGE_CHAPTERS) return { from, to };
  // Still too small, as with a short last batch: 211–216 takes 181–210 along. If nothing lies
  // before it, the range runs on to 20 chapters or to the last chapter there is.
  const before = batches.findLast((batch) => batch.to < from);
  return before
    ? { from: before.from, to }
    : { from, to: Math.min(last, from + MIN_RANGE_CHAPTERS - 1) };
}

/**
 * The range comes out as confirmed, so the author need not choose it again before the start.
 * Without a gap the result is empty and changes nothing when spread over a draft.
 */
export const draftForGap = (
  gap: ChapterRange | undefined,
  plan: DraftPlan,
): Partial<DeconstructionDraft> => {
  if (!gap) return {};
  const { from, to } = widenGap(gap, plan);
  return { range: 'custom', startChapter: from, endChapter: to, rangeConfirmed: true };
};

import { listHeatmapDates } from '../../shared/calendar';
import { mapWithConcurrency } from '../../shared/concurrency';
import type { HeatmapDay } from '../../shared/records/facts';
import { byCodeUnits } from '../../shared/sorting';
import {
  countsAsDocumentWords,
  countsAsManuscriptWords,
  countWords,
  createWordCounter,
  isOldDraft,
} from '../../shared/wordCounts';
import { type CountedFile, MAX_READ_CONCURRENCY, type ReadText } from './countedFiles';

/** What a day brought, as its last count found it. */
export interface DailyEntry {
  readonly date: string;
  readonly words: number;
  readonly chapters: number;
  readonly changedFiles: number;
  readonly runs: number;
  readonly wordsDelta?: number;
}

export const byDate = (days: Iterable<DailyEntry>): DailyEntry[] =>
  [...days].sort((a, b) => byCodeUnits(a.date, b.date));

/**
 * The history of a work with a new day in it. Days of which its files tell come along: the date of a file moves on when
 * an old chapter is mended, and that of every file when a person gets another name in the whole book.
 */
export function addToHistory(
  stored: readonly DailyEntry[],
  told: DayTable['days'],
  entry: DailyEntry,
): DailyEntry[] {
  const history = new Map(stored.map((day) => [day.date, day]));
  for (const { date, words } of told.values()) {
    const known = history.get(date) ?? { date, chapters: 0, changedFiles: 0, runs: 0 };
    // A day without any change would pass for one on which the work was only looked at.
    const changedFiles = Math.max(known.changedFiles, 1);
    if (date < entry.date) history.set(date, { ...known, words, changedFiles });
  }
  // What was written today may have been deleted since, or put elsewhere.
  const changedFiles = Math.max(entry.changedFiles, history.get(entry.date)?.changedFiles ?? 0);
  history.set(entry.date, { ...entry, changedFiles });
  return byDate(history.values());
}

interface ManuscriptCount {
  readonly wordsByFile: ReadonlyMap<CountedFile, number>;
  readonly documentWords: number;
  readonly counted: number;
  readonly truncated: boolean;
}

/** Whoever writes for a lifetime does not come so far. */
const LONGEST_MANUSCRIPT = { maxFiles: 50_000, maxCharacters: 50_000_000 };

/**
 * Counts the manuscript, and of everything else but old drafts as much as its limit allows: the books that
 * an author keeps for reference may be longer than the work. Reads that are under way at a limit still
 * count.
 */
export async function countManuscriptFiles(
  files: readonly CountedFile[],
  read: ReadText,
): Promise<ManuscriptCount> {
  const wordsByFile = new Map<CountedFile, number>();
  const manuscript = createWordCounter(LONGEST_MANUSCRIPT);
  const others = createWordCounter();
  const full = new Set<typeof others>();
  let chapterWords = 0;
  const current = files.filter(({ relativePath }) => !isOldDraft(relativePath));
  await mapWithConcurrency(current, MAX_READ_CONCURRENCY, async (file) => {
    const isWritten = countsAsManuscriptWords(file.kind);
    const counter = isWritten ? manuscript : others;
    const text = full.has(counter) ? null : await read(file.relativePath);
    if (text === null) return;
    const words = countWords(text);
    if (!counter.addWords(words)) full.add(counter);
    if (isWritten) wordsByFile.set(file, words);
    if (isWritten && countsAsDocumentWords(file.kind)) chapterWords += words;
  });
  const { counted, truncated } = manuscript.result();
  const { words: otherWords, truncated: isPartial } = others.result();
  return {
    wordsByFile,
    documentWords: chapterWords + otherWords,
    counted,
    truncated: truncated || isPartial,
  };
}

type Day = Omit<HeatmapDay, 'runs'>;

/** What the heat map shows: each day with its words and its runs. */
export const toHeatmap = (
  today: string,
  days: ReadonlyMap<string, Day>,
  runCounts: ReadonlyMap<string, number>,
): HeatmapDay[] =>
  listHeatmapDates(today).map((date) => ({
    ...(days.get(date) ?? { date, words: 0, settingsOnly: false }),
    runs: runCounts.get(date) ?? 0,
  }));

interface DayTable {
  readonly days: ReadonlyMap<string, Day>;
  readonly words: number;
  readonly changedToday: number;
}

/** A chapter lends its whole count to the day of its last change; a stored day never shrinks. */
export function buildDayTable(
  files: readonly CountedFile[],
  wordsByFile: ReadonlyMap<CountedFile, number>,
  stored: readonly DailyEntry[],
  today: string,
): DayTable {
  const words = new Map<string, number>();
  const settingsDates = new Set<string>();
  for (const file of files) {
    if (!file.date) continue;
    const written = file.kind === 'manuscript' ? (wordsByFile.get(file) ?? 0) : 0;
    words.set(file.date, (words.get(file.date) ?? 0) + written);
    if (file.kind === 'settings') settingsDates.add(file.date);
  }
  // A day on which the work was only looked at has an entry too, since it was counted.
  const isActive = ({ words: count, changedFiles, runs }: DailyEntry) =>
    count > 0 || changedFiles > 0 || runs > 0;
  for (const entry of stored.filter(isActive)) {
    words.set(entry.date, Math.max(words.get(entry.date) ?? 0, entry.words, 0));
  }
  const days = [...words].map(
    ([date, count]) =>
      [date, { date, words: count, settingsOnly: count === 0 && settingsDates.has(date) }] as const,
  );
  return {
    days: new Map(days),
    words: [...wordsByFile.values()].reduce((sum, count) => sum + count, 0),
    changedToday: files.filter(({ date }) => date === today).length,
  };
}

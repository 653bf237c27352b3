import { listHeatmapDates } from '../../shared/calendar';
import { mapWithConcurrency } from '../../shared/concurrency';
import type { HeatmapDay } from '../../shared/records/facts';
import { byCodeUnits } from '../../shared/sorting';
import {
  countsAsDocumentWords,
  countsAsManuscriptWords,
  countWords,
  createWordCounter,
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

export const upsertDailyEntry = (days: readonly DailyEntry[], entry: DailyEntry): DailyEntry[] =>
  [...days.filter(({ date }) => date !== entry.date), entry].sort((a, b) =>
    byCodeUnits(a.date, b.date),
  );

interface ManuscriptCount {
  readonly wordsByFile: ReadonlyMap<CountedFile, number>;
  readonly documentWords: number;
  readonly counted: number;
  readonly truncated: boolean;
}

/** Counts until a limit is met; reads that are under way by then still count. */
export async function countManuscriptFiles(
  files: readonly CountedFile[],
  read: ReadText,
): Promise<ManuscriptCount> {
  const wordsByFile = new Map<CountedFile, number>();
  const manuscript = createWordCounter();
  const documents = createWordCounter();
  let hasRoom = true;
  await mapWithConcurrency(files, MAX_READ_CONCURRENCY, async (file) => {
    const text = hasRoom ? await read(file.relativePath) : null;
    if (text === null) return;
    const words = countWords(text);
    if (countsAsDocumentWords(file.kind) && !documents.addWords(words)) hasRoom = false;
    if (!countsAsManuscriptWords(file.kind)) return;
    wordsByFile.set(file, words);
    if (!manuscript.addWords(words)) hasRoom = false;
  });
  const { counted, truncated } = manuscript.result();
  const { words: documentWords, truncated: isPartial } = documents.result();
  return { wordsByFile, documentWords, counted, truncated: truncated || isPartial };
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
  readonly chapters: number;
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
    chapters: files.filter(({ kind }) => kind === 'manuscript').length,
    words: [...wordsByFile.values()].reduce((sum, count) => sum + count, 0),
    changedToday: files.filter(({ date }) => date === today).length,
  };
}

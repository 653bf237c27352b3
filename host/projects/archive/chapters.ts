import {
  countChapterWords,
  isTextChapterFileName,
  parseChapterName,
  sortChapterEntries,
  stripFileExtension,
} from '../../../lib/manuscript';
import { isRecord, type JsonRecord, listOf } from '../../../shared/jsonValues';
import type {
  ChapterIndexEntry,
  CurrentChapter,
  ProjectArchive,
} from '../../../shared/records/archive';
import { sortPlotPaths } from './plotVolumes';

export interface ChapterFile {
  readonly name: string;
  /** The folder below that of the manuscript, where the author gives each volume its own. */
  readonly volume?: string;
}

const IS_NUMBERED = /[0-9]|[卷第]\s*[零一二三四五六七八九十百]/;

/** Volume by volume. Folders without a number, such as 番外, come first: the last chapter is the current one. */
export function chapterOrder<T extends ChapterFile>(files: readonly T[]): T[] {
  const chapters = files.filter(({ name }) => isTextChapterFileName(name));
  const byVolume = new Map<string, T[]>();
  for (const file of chapters) {
    const { volume = '' } = file;
    const files = byVolume.get(volume) ?? [];
    files.push(file);
    byVolume.set(volume, files);
  }
  const volumes = sortPlotPaths([...byVolume.keys()]);
  const isNumbered = (volume: string) => IS_NUMBERED.test(volume);
  const inOrder = [...volumes.filter((name) => !isNumbered(name)), ...volumes.filter(isNumbered)];
  return inOrder.flatMap((volume) => sortChapterEntries(byVolume.get(volume) ?? []));
}

/** The rows that alone have their key. */
function uniqueBy<T>(rows: readonly T[], keysOf: (row: T) => readonly string[]): Map<string, T> {
  const unique = new Map<string, T>();
  const repeated = new Set<string>();
  for (const row of rows) {
    for (const key of keysOf(row)) {
      if (unique.has(key)) repeated.add(key);
      unique.set(key, row);
    }
  }
  for (const key of repeated) unique.delete(key);
  return unique;
}

/** What a chapter is called for short. Number 0 says that it has none. */
const shortName = ({ number, title }: ChapterIndexEntry) => String(number || title);

/** Chapters whose number or title is not theirs alone have an id as well. */
function indexEntries(files: readonly ChapterFile[]): ChapterIndexEntry[] {
  const entries = files.map(({ name, volume }) => {
    const { number, title } = parseChapterName(name);
    const entry = { number: number ?? 0, title };
    return { ...entry, ...(volume && { id: `${volume}/${shortName(entry)}` }) };
  });
  const unique = uniqueBy(entries, (entry) => [entry.id ?? shortName(entry)]);
  return entries.map((entry, index) => {
    if (unique.has(entry.id ?? shortName(entry))) return entry;
    const { name = '', volume } = files[index] ?? {};
    return { ...entry, id: [volume, stripFileExtension(name)].filter(Boolean).join('/') };
  });
}

type Manuscript = NonNullable<ProjectArchive['manuscript']>;

/** The chapter list, and the last chapter as the one being written: only its text is needed. */
export function parseByFile(
  chapters: readonly ChapterFile[],
  lastText: string,
): Manuscript | undefined {
  const chapterIndex = indexEntries(chapters);
  const last = chapterIndex.at(-1);
  return last && { chapter: { ...last, wordCount: countChapterWords(lastText) }, chapterIndex };
}

/** By what a chapter is known again, the surest first: its number alone only while no other has it. */
const keysOf = ({ id, number, title }: ChapterIndexEntry): string[] => [
  ...(id ? [`id ${id}`] : []),
  `name ${number} ${title}`,
  ...(number ? [`number ${number}`] : []),
];

/**
 * The chapters as the files have them, with what the archive knows of each. An empty title says that
 * the file name holds none, so that the known one stays. Where not all files could be read, the rows
 * that seem to be gone stay too.
 */
export function followFiles(
  { chapterIndex = [], chapter }: Manuscript,
  stored: Manuscript = {},
  isComplete = true,
): Manuscript {
  const present = uniqueBy(chapterIndex, keysOf);
  const found = new Set<ChapterIndexEntry>();
  const findIn = <T extends ChapterIndexEntry>(rows: readonly T[] = []) => {
    const known = uniqueBy(rows, keysOf);
    return (entry: ChapterIndexEntry): T | undefined =>
      known.get(keysOf(entry).find((key) => present.has(key) && known.has(key)) ?? '');
  };
  const findRow = findIn(stored.chapterIndex);
  const findFormer = findIn<CurrentChapter>(stored.chapter && [stored.chapter]);
  const current = chapterIndex.at(-1);
  const followed = chapterIndex.map((entry): ChapterIndexEntry => {
    const row = findRow(entry);
    const former = findFormer(entry);
    if (row) found.add(row);
    const title = entry.title || row?.title || former?.title || '';
    // What was said of the current chapter goes into its row once another one is written.
    const status = row?.status ?? (entry === current ? undefined : former?.status);
    return { ...entry, title, ...(status && { status }) };
  });
  const missed = isComplete ? [] : (stored.chapterIndex ?? []).filter((row) => !found.has(row));
  const rows = { ...stored, chapterIndex: [...missed, ...followed] };
  const last = followed.at(-1);
  if (!chapter || !last) return rows;
  const { status = last.status, pending, target, wordCount } = findFormer(chapter) ?? {};
  return {
    ...rows,
    chapter: {
      ...chapter,
      title: last.title,
      wordCount: chapter.wordCount || (isComplete ? 0 : (wordCount ?? 0)),
      ...(target && { target }),
      ...(status && { status }),
      ...(pending && { pending }),
    },
  };
}

/**
 * A report calls chapters by their numbers: those that are unique lead to the row, whatever its id.
 * What it says of another chapter than the current one is no news of this one.
 */
export function addressChapters(reported: JsonRecord, stored: Manuscript = {}): JsonRecord {
  const { chapter, chapterIndex, ...others } = reported;
  const known = uniqueBy(stored.chapterIndex ?? [], ({ number }) => [String(number)]);
  const withId = (row: unknown) => {
    const id = isRecord(row) && row.number ? known.get(String(row.number))?.id : undefined;
    return id && isRecord(row) ? { id, ...row } : row;
  };
  const number = isRecord(chapter) ? chapter.number : undefined;
  const isCurrent = !number || !stored.chapter || Number(number) === stored.chapter.number;
  return {
    ...others,
    ...(chapter !== undefined && isCurrent && { chapter }),
    ...(chapterIndex !== undefined && { chapterIndex: listOf(chapterIndex).map(withId) }),
  };
}

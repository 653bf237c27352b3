import { groupBy } from '../../shared/groupBy';
import { isRecord, type JsonRecord, listOf } from '../../shared/jsonValues';
import { parentPath } from '../../shared/paths';
import type {
  ChapterIndexEntry,
  CurrentChapter,
  ProjectArchive,
} from '../../shared/records/archive';
import { chapterKey, indexEntries, type NamedChapter, shortName } from '../chapterFiles';
import { chapterPlaceOf, countChapterWords, VOLUME } from '../manuscript';
import { pairRenamed } from './pairRenamed';

type Manuscript = NonNullable<ProjectArchive['manuscript']>;

/** The chapter list, and the last chapter as the one being written: only its text is needed. */
export function parseByFile(
  chapters: readonly NamedChapter[],
  lastText: string,
): Manuscript | undefined {
  const chapterIndex = indexEntries(chapters);
  const last = chapterIndex.at(-1);
  return last && { chapter: { ...last, wordCount: countChapterWords(lastText) }, chapterIndex };
}

/** Where only one side has an id, the other dates from before another volume used the same number. */
const isSameChapter = (one: ChapterIndexEntry, other: ChapterIndexEntry): boolean =>
  (one.id ?? other.id) === (other.id ?? one.id) && shortName(one) === shortName(other);

const titleOf = ({ title }: ChapterIndexEntry) => title || undefined;
const numberOf = ({ number, title }: ChapterIndexEntry) =>
  String(number || chapterPlaceOf(title).number);
const inVolume =
  (volumeOf: (id: string) => unknown) => (nameOf: typeof titleOf) => (entry: ChapterIndexEntry) => {
    const name = nameOf(entry);
    return name && `${volumeOf(entry.id ?? '')} ${name}`;
  };
/** Volumes that have names are numbered anew when another one comes before them. */
const inNamedVolume = inVolume((id) => parentPath(id).replace(VOLUME, ''));
const inNumberedVolume = inVolume((id) => chapterPlaceOf(id).volume);

const inWork = (nameOf: typeof titleOf) => [
  inNamedVolume(nameOf),
  inNumberedVolume(nameOf),
  nameOf,
];

/**
 * What was known of each chapter. Mostly it stands at the same place. It keeps its title where others
 * come before it, and its number where it gets another title. One that comes back is known by its title
 * alone: another may have been written in its place.
 */
function knownChapters(
  present: readonly ChapterIndexEntry[],
  { chapterIndex: known = [], gone: before = [] }: Manuscript,
  isComplete: boolean,
): ReadonlyMap<ChapterIndexEntry, ChapterIndexEntry> {
  const rows = new Map<ChapterIndexEntry, ChapterIndexEntry>();
  for (const [place, entry] of present.entries()) {
    const row = known[place];
    const isTitled = entry.title && row?.title && entry.title !== row.title;
    if (row && !isTitled && isSameChapter(entry, row)) rows.set(entry, row);
  }
  if (rows.size === present.length) return rows;
  const found = new Set(rows.values());
  const came = present.filter((entry) => !rows.has(entry));
  const gone = known.filter((row) => !found.has(row));
  // What could not be read has not gone.
  const keys = isComplete ? [...inWork(titleOf), ...inWork(numberOf)] : [chapterKey];
  const pairs = pairRenamed(came, gone, keys);
  const others = came.filter((entry) => !pairs.has(entry));
  return new Map([...rows, ...pairs, ...pairRenamed(others, before, inWork(titleOf))]);
}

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
  const { gone: before = [], ...others } = stored;
  const { chapterIndex: known = [], chapter: former } = others;
  const knownRows = knownChapters(chapterIndex, stored, isComplete);
  const current = chapterIndex.at(-1);
  const isFormer = (entry: ChapterIndexEntry) => former && isSameChapter(entry, former);
  const formerRow = known.findLast(isFormer);
  const formerOne = formerRow
    ? chapterIndex.findLast((entry) => knownRows.get(entry) === formerRow)
    : chapterIndex.findLast(isFormer);
  const followed = chapterIndex.map((entry): ChapterIndexEntry => {
    const row = knownRows.get(entry);
    const said = entry === formerOne ? former : undefined;
    const title = entry.title || row?.title || said?.title || '';
    // What was said of the current chapter goes into its row once another one is written.
    const status = row?.status ?? (entry === current ? undefined : said?.status);
    return status ? { ...entry, title, status } : { ...entry, title };
  });
  const found = new Set(knownRows.values());
  const missed = known.filter((row) => !found.has(row));
  const left = missed.map((row) => (row === formerRow ? { ...former, ...row } : row));
  const gone = [...before.filter((row) => !found.has(row)), ...(isComplete ? left : [])];
  const rows = {
    ...others,
    chapterIndex: isComplete ? followed : [...missed, ...followed],
    ...(gone.length > 0 && { gone }),
  };
  const last = followed.at(-1);
  if (!chapter || !current || !last) return rows;
  const said: Partial<CurrentChapter> | undefined =
    current === formerOne ? former : knownRows.get(current);
  const { status = last.status, pending, target, wordCount = 0 } = said ?? {};
  return {
    ...rows,
    chapter: {
      ...chapter,
      title: last.title,
      wordCount: chapter.wordCount || (isComplete ? 0 : wordCount),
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
  const known = groupBy(stored.chapterIndex ?? [], ({ number }) => String(number));
  const withId = (row: unknown) => {
    const [chapter, ...others] = isRecord(row) ? (known.get(String(row.number)) ?? []) : [];
    const id = others.length === 0 ? chapter?.id : undefined;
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

import { groupBy } from '../../shared/groupBy';
import { isRecord, type JsonRecord, listOf } from '../../shared/jsonValues';
import { NUMERAL } from '../../shared/numerals';
import { parentPath } from '../../shared/paths';
import type {
  ChapterIndexEntry,
  CurrentChapter,
  ProjectArchive,
} from '../../shared/records/archive';
import { inBothWritings } from '../../shared/simplified';
import { spelledAlike } from '../../shared/sorting';
import { indexEntries, type NamedChapter, shortName } from '../chapterFiles';
import { chapterPlaceOf, countChapterWords, VOLUME } from '../manuscript';
import { knowAgain } from './told';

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

/** 第一百二十一章 has no number of its own, but whoever reports on it says 121. */
export const numberIn = ({ number, title }: ChapterIndexEntry) =>
  number || chapterPlaceOf(title).number;

/** Where only one side has an id, the other dates from before another volume used the same number. */
const isSameChapter = (one: ChapterIndexEntry, other: ChapterIndexEntry): boolean =>
  (one.id ?? other.id) === (other.id ?? one.id) &&
  (shortName(one) === shortName(other) ||
    (one.number !== other.number && numberIn(one) === numberIn(other)));

const ORDINAL = inBothWritings(`^第\\s*${NUMERAL}\\s*[章回节][\\s._\\-–—:：·]*`);
/**
 * 第三章 is part of the title where a file name is numbered so, and changes with every chapter before it. An agent
 * may have told of a chapter that is not there, and not of its title.
 */
const titleOf = ({ title = '' }: Partial<ChapterIndexEntry>) => title.replace(ORDINAL, '');

/** What stays the same when a chapter gets a title: 124 also where that is part of the title. */
const markOf = (entry: ChapterIndexEntry) =>
  titleOf(entry) === entry.title ? shortName(entry) : numberIn(entry);

const volumeOf = ({ id = '' }: ChapterIndexEntry) => parentPath(id);
const toFolders = (entries: readonly ChapterIndexEntry[]) =>
  [...groupBy(entries, volumeOf)].map(([folder, chapters]) => {
    const key = String(folder);
    const name = spelledAlike(key).replace(VOLUME, '').trim() || key;
    return {
      key,
      name,
      within: '',
      // Thousands of titles are read for a folder with another name alone.
      get trait() {
        return chapters.map(titleOf).join('\n').trim();
      },
    };
  });

/**
 * What was known of each chapter. One without a title in its file's name is known by its number. One that comes
 * back is known by its title alone: another may have been written in its place.
 */
function knownChapters(
  present: readonly ChapterIndexEntry[],
  { chapterIndex: known = [], gone = [] }: Manuscript,
  isComplete: boolean,
): ReadonlyMap<ChapterIndexEntry, ChapterIndexEntry> {
  const folders = knowAgain(toFolders(present), toFolders(known));
  const volumes = new Map([...folders].map(([folder, former]) => [folder.key, former.key]));
  const toThing = (entry: ChapterIndexEntry, within: string) => ({
    entry,
    key: `${within} ${markOf(entry)}`,
    name: titleOf(entry) || String(numberIn(entry)),
    within,
  });
  const before = known.map((row) => toThing(row, volumeOf(row)));
  const numbered = new Map(before.toReversed().map((thing) => [thing.key, thing]));
  const now = present.map((entry) => {
    const thing = toThing(entry, volumes.get(volumeOf(entry)) ?? volumeOf(entry));
    const row = numbered.get(thing.key);
    const [title, former] = [entry, row?.entry].map((one) => one && titleOf(one));
    const isOther = !row || (title && former && title !== former);
    return isOther ? thing : { ...thing, name: row.name };
  });
  // What could not be read has not gone.
  const pairs = [...knowAgain(now, before)].filter(
    ([{ key }, row]) => isComplete || key === row.key,
  );
  const rows = new Map(pairs.map(([{ entry }, row]) => [entry, row.entry]));
  for (const entry of isComplete && gone.length > 0 ? present : []) {
    const title = titleOf(entry);
    const isBack = (row: ChapterIndexEntry) => titleOf(row) === title;
    const row = title && !rows.has(entry) ? gone.find(isBack) : undefined;
    if (row) rows.set(entry, row);
  }
  return rows;
}

/**
 * The numbers that chapters have now, by those that they had. One that several have tells nobody which of them
 * was meant.
 */
export function newNumbers(
  { chapterIndex = [] }: Manuscript,
  stored: Manuscript = {},
): ReadonlyMap<number, number> {
  const numbered = (rows: readonly ChapterIndexEntry[] = []) => groupBy(rows, numberIn);
  const [now, before] = [numbered(chapterIndex), numbered(stored.chapterIndex)];
  const pairs = [...knownChapters(chapterIndex, stored, true)].map(
    ([entry, row]) => [numberIn(row), numberIn(entry)] as const,
  );
  return new Map(
    pairs.filter(
      ([former, number]) =>
        former !== number && before.get(former)?.length === 1 && now.get(number)?.length === 1,
    ),
  );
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

/** What is said of a chapter, under the name that the archive has for it. */
const callAsStored = (said: JsonRecord, { number, title }: ChapterIndexEntry): JsonRecord =>
  said.number && number === 0 ? { ...said, number, title } : said;

/**
 * A report calls chapters by their numbers: those that are unique lead to the row, whatever its id.
 * What it says of another chapter than the current one is no news of this one.
 */
export function addressChapters(reported: JsonRecord, stored: Manuscript = {}): JsonRecord {
  const { chapter, chapterIndex, ...others } = reported;
  const known = groupBy(stored.chapterIndex ?? [], (row) => String(numberIn(row)));
  const withId = (said: unknown) => {
    const [row, ...others] = isRecord(said) ? (known.get(String(said.number)) ?? []) : [];
    if (!row || !isRecord(said) || others.length > 0) return said;
    return { ...(row.id && { id: row.id }), ...callAsStored(said, row) };
  };
  const current = stored.chapter;
  const number = isRecord(chapter) ? chapter.number : undefined;
  const isCurrent = !number || !current || Number(number) === numberIn(current);
  const said = isRecord(chapter) && current ? callAsStored(chapter, current) : chapter;
  return {
    ...others,
    ...(chapter !== undefined && isCurrent && { chapter: said }),
    ...(chapterIndex !== undefined && { chapterIndex: listOf(chapterIndex).map(withId) }),
  };
}

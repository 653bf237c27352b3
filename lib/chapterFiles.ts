import { groupBy } from '../shared/groupBy';
import type { ChapterIndexEntry } from '../shared/records/archive';
import { inBothWritings } from '../shared/simplified';
import {
  BEHIND_ALL_NUMBERS,
  inOrderOfNumerals,
  isNumbered,
  placeWithoutNumber,
} from '../shared/sorting';
import { classifyProjectFile, isVolumeFolder } from '../shared/wordCounts';
import {
  byChapterPlace,
  type ChapterPlace,
  chapterPlaceOf,
  isTextChapterFileName,
  parseChapterName,
  stripFileExtension,
} from './manuscript';

export interface ChapterFile {
  readonly name: string;
  /** The folder below that of the manuscript, where the author gives each volume its own. */
  readonly volume?: string;
}

/**
 * The chapters of a work with their volumes: those in the manuscript's folder, in volumes beside it, and at
 * the top. Outlines and copies are none.
 */
export function chapterFiles(paths: readonly string[], folder: string) {
  return paths.flatMap((path) => {
    const isInFolder = path.startsWith(`${folder}/`);
    const place = isInFolder ? path.slice(folder.length + 1) : path;
    const top = path.slice(0, Math.max(0, path.indexOf('/')));
    if (!isInFolder && top && !isVolumeFolder(top)) return [];
    if (classifyProjectFile(isInFolder ? `正文/${place}` : path) !== 'manuscript') return [];
    const end = place.lastIndexOf('/');
    return [{ path, name: place.slice(end + 1), volume: place.slice(0, Math.max(0, end)) }];
  });
}

/** A file with all that its name says. */
export type NamedChapter<T extends ChapterFile = ChapterFile> = T & {
  readonly place: ChapterPlace;
  readonly entry: ChapterIndexEntry;
};

export function readChapterName<T extends ChapterFile>(file: T): NamedChapter<T> {
  const { number, title } = parseChapterName(file.name);
  return { ...file, place: chapterPlaceOf(file.name), entry: { number: number ?? 0, title } };
}

const hasNumber = ({ place: { number } }: NamedChapter) =>
  number >= 0 && number < BEHIND_ALL_NUMBERS;

/** What counts its chapters for itself, and is not being written: stories beside the work, and a part that is finished. */
const EXTRAS = inBothWritings('(?:^|/)(?:番外|外传|已完[结本]|第[一1]部(?!分))');

/** The folders of a manuscript, those without a number among the others as their chapters are numbered. */
function volumeOrder<T extends NamedChapter>(byFolder: ReadonlyMap<unknown, readonly T[]>) {
  const names = inOrderOfNumerals([...byFolder.keys()].map(String).filter(Boolean));
  let latest = -1;
  const volumes = names.map((name) => {
    const chapters = byFolder.get(name) ?? [];
    if (EXTRAS.test(name)) return { chapters, begin: -1 };
    const begin = chapters.find(hasNumber)?.place.number ?? placeWithoutNumber(name);
    // The chapters of a later volume may be numbered anew.
    if (isNumbered(name)) latest = Math.max(latest, begin);
    return { chapters, begin: isNumbered(name) ? latest : begin };
  });
  return volumes.sort((a, b) => a.begin - b.begin);
}

/** Volume by volume. What lies beside them stands as it is numbered: 序章 before the first, newer chapters behind. */
export function chapterOrder<T extends NamedChapter>(files: readonly T[]): T[] {
  const chapters = files
    .filter(({ name }) => isTextChapterFileName(name))
    .sort((a, b) => byChapterPlace(a.place, b.place));
  const byFolder = groupBy(chapters, ({ volume }) => volume || '');
  const volumes = volumeOrder(byFolder);
  const beside = byFolder.get('') ?? [];
  // Where all begin with chapter 1, numbers do not tell.
  const isAnew = beside
    .filter(hasNumber)
    .some(({ place }) => volumes.some(({ begin }) => begin === place.number));
  const byPlace = groupBy(beside, (chapter) => {
    const isBehind = ({ begin }: { begin: number }) => begin < chapter.place.number;
    return isAnew && hasNumber(chapter) ? 0 : volumes.filter(isBehind).length;
  });
  return [...volumes, undefined].flatMap((volume, index) => [
    ...(byPlace.get(index) ?? []),
    ...(volume?.chapters ?? []),
  ]);
}

/** What a chapter is called for short. Number 0 says that it has none. */
export const shortName = ({ number, title }: ChapterIndexEntry) => number || title;

/** Chapters whose number or title may not be theirs alone have an id as well. */
export function indexEntries(files: readonly NamedChapter[]): ChapterIndexEntry[] {
  const nameOf = ({ volume, entry }: NamedChapter) =>
    volume ? `${volume}/${shortName(entry)}` : shortName(entry);
  const named = groupBy(files, nameOf);
  return files.map((file) => {
    const { name, volume, entry } = file;
    const isAlone = named.get(nameOf(file))?.length === 1;
    if (isAlone) return volume ? { id: String(nameOf(file)), ...entry } : entry;
    return { id: [volume, stripFileExtension(name)].filter(Boolean).join('/'), ...entry };
  });
}

/** What a chapter of the archive and one of the files have in common. */
export const chapterKey = (entry: ChapterIndexEntry): string =>
  entry.id ?? String(shortName(entry));

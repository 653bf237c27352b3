import { groupBy } from '../shared/groupBy';
import type { ChapterIndexEntry } from '../shared/records/archive';
import { BEHIND_ALL_NUMBERS, inOrderOfNumerals, isNumbered } from '../shared/sorting';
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

/**
 * Volume by volume. Folders without a number, and what lies beside the folders, stand as their chapters are
 * numbered. A 后记 beside the volumes ends the work, like one among its chapters.
 */
export function chapterOrder<T extends NamedChapter>(files: readonly T[]): T[] {
  const isEnding = ({ place }: T) => place.number >= BEHIND_ALL_NUMBERS;
  const byVolume = groupBy(files, (file) => file.volume || (isEnding(file) ? file.name : ''));
  const lastIn = (volume: string): number =>
    (byVolume.get(volume) ?? [])
      .map((file) => (file.volume && isEnding(file) ? -1 : file.place.number))
      .reduce((last, number) => Math.max(last, number), -1);
  const volumes = inOrderOfNumerals([...byVolume.keys()].map(String));
  const last = Math.max(0, ...volumes.filter(isNumbered).map(lastIn));
  const places = new Map(volumes.map((name) => [name, isNumbered(name) ? last : lastIn(name)]));
  const inOrder = volumes.sort((a, b) => (places.get(a) ?? 0) - (places.get(b) ?? 0));
  return inOrder.flatMap((volume) => {
    const chapters = byVolume.get(volume)?.filter(({ name }) => isTextChapterFileName(name)) ?? [];
    return chapters.sort((a, b) => byChapterPlace(a.place, b.place));
  });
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

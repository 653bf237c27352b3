import { NUMERAL, numberOf } from '../shared/numerals';
import { withSlashes } from '../shared/paths';
import type { SceneDefinition } from '../shared/scenes';
import { simplified } from '../shared/simplified';
import {
  byCodeUnits,
  comparableChapter,
  partNumber,
  placeWithoutNumber,
  spelledAlike,
} from '../shared/sorting';

export { countWords as countChapterWords } from '../shared/wordCounts';

const TEXT_FILE_EXTENSIONS = ['md', 'markdown', 'txt', 'text'];

const CHAPTER_WITH_MARKER = /第\s*([0-9]{1,5})\s*章/;
const CHAPTER_NUMBER_PREFIX = /^(?:chapter|ch)?[\s._-]*([0-9]{1,5})(?![0-9])/i;
const TITLE_SEPARATORS = /[\s._\-–—:：·]+/g;

export interface ParsedChapterName {
  /** Null when the file name holds none: nothing is guessed. */
  readonly number: number | null;
  readonly numberLabel: string;
  readonly title: string;
  readonly displayName: string;
}

/** A file without an extension counts as text. */
export function isTextChapterFileName(fileName: string): boolean {
  const name = fileName.trim();
  if (!name || name.startsWith('.')) return false;
  const dot = name.lastIndexOf('.');
  return dot < 0 || TEXT_FILE_EXTENSIONS.includes(name.slice(dot + 1).toLowerCase());
}

export function stripFileExtension(fileName: string): string {
  const dot = fileName.lastIndexOf('.');
  return dot > 0 ? fileName.slice(0, dot) : fileName;
}

export const chapterFileEntries = <T extends { readonly name: string; readonly kind: string }>(
  entries: readonly T[],
): T[] => entries.filter((entry) => entry.kind === 'file' && isTextChapterFileName(entry.name));

const findNumber = (base: string): RegExpExecArray | null =>
  CHAPTER_WITH_MARKER.exec(base) ?? CHAPTER_NUMBER_PREFIX.exec(base);

export function parseChapterName(fileName: string): ParsedChapterName {
  const base = stripFileExtension(fileName);
  const found = findNumber(base);
  if (!found) return { number: null, numberLabel: '', title: base, displayName: fileName };
  const number = Number(found[1]);
  const numberLabel = String(number).padStart(3, '0');
  const rest = base.slice(0, found.index) + base.slice(found.index + found[0].length);
  const title = rest.replace(TITLE_SEPARATORS, ' ').trim();
  return { number, numberLabel, title, displayName: `第 ${numberLabel} 章 ${title}`.trimEnd() };
}

/** Numbers that are only compared: such a name shows as its author wrote it. */
const OTHER_NUMERAL = new RegExp(`(?<=第\\s{0,9})${NUMERAL}(?=\\s*[章回节])`);

/** In a name that is spelled alike. */
export const VOLUME = new RegExp(`卷\\s*(${NUMERAL})`);

/** The volume that a file name tells, where chapters are numbered anew in each. */
function volumeNumberIn(name: string): number | undefined {
  const [, numeral] = VOLUME.exec(spelledAlike(name)) ?? [];
  return numeral === undefined ? undefined : numberOf(numeral);
}

/** What decides the place of a chapter. */
export interface ChapterPlace {
  readonly part: number;
  readonly volume: number;
  readonly number: number;
  readonly name: string;
}

/** A chapter without a number opens the work or its volume, unless it ends it. */
export function chapterPlaceOf(fileName: string): ChapterPlace {
  // １２ is 12, and 第三節 is 第三节.
  const base = simplified(stripFileExtension(fileName).normalize('NFKC'));
  const found = findNumber(base) ?? OTHER_NUMERAL.exec(base);
  const numeral = found?.[1] ?? found?.[0];
  const number = numeral === undefined ? placeWithoutNumber(base) : numberOf(numeral);
  const volume = numeral === undefined ? Math.max(0, number) : 0;
  // Behind its number stands the title: 第60章 席卷八荒 belongs to no volume.
  const before = base.slice(0, found?.index);
  return {
    number,
    part: partNumber(before),
    volume: volumeNumberIn(before) ?? volume,
    name: `${comparableChapter(fileName)}\0${fileName}`,
  };
}

/** File names decide a tie, the same in every locale. */
export const byChapterPlace = (a: ChapterPlace, b: ChapterPlace): number =>
  a.part - b.part || a.volume - b.volume || a.number - b.number || byCodeUnits(a.name, b.name);

export const sortChapterEntries = <T extends { readonly name: string }>(
  entries: readonly T[],
): T[] =>
  entries
    .map((entry) => ({ entry, place: chapterPlaceOf(entry.name) }))
    .sort((a, b) => byChapterPlace(a.place, b.place))
    .map(({ entry }) => entry);

/** Projects with an older table call the page "body". */
export function manuscriptSourcePath(scene: SceneDefinition): string {
  const folders = ['manuscript', 'body'].map((id) =>
    withSlashes(scene.pages.find((page) => page.id === id)?.sourcePath ?? '')
      .replace(/^\/+|\/+$/g, '')
      .trim(),
  );
  return folders.find(Boolean) ?? '正文';
}

/** The desk opens on the chapter written last. */
export const defaultChapterIndex = (count: number): number =>
  Number.isFinite(count) && count > 0 ? Math.max(0, Math.trunc(count) - 1) : 0;

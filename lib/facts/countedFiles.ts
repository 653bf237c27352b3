import { beijingDateOf, developmentDays } from '../../shared/calendar';
import { baseName } from '../../shared/paths';
import type { DevelopmentDaysAlternate } from '../../shared/records/facts';
import {
  classifyProjectFile,
  type ProjectFileKind,
  REFERENCE_FOLDER,
} from '../../shared/wordCounts';

/** So many files are read at once, however many there are. */
export const MAX_READ_CONCURRENCY = 8;

/** RTF is text as well, but mostly of signs that its author never wrote. */
const BINARY_EXTENSIONS: ReadonlySet<string> = new Set(
  `png jpg jpeg gif webp bmp ico icns avif svg tif tiff heic psd ai sketch
   mp3 wav m4a aac flac ogg opus mp4 mov avi mkv webm wmv flv m4v
   zip rar 7z gz tar bz2 xz pdf doc docx rtf xls xlsx ppt pptx
   exe dll so dylib bin node dat db sqlite sqlite3 woff woff2 ttf otf eot`.split(/\s+/),
);

/** A document of a work, as far as counting needs to know it. */
export interface CountedFile {
  readonly relativePath: string;
  readonly name: string;
  readonly kind: ProjectFileKind;
  readonly modifiedAt: number;
  /** The calendar day of the last change. */
  readonly date: string;
}

/** The text of a document, or of its beginning; null when it is none, or cannot be read. */
export type ReadText = (path: string, maxBytes?: number) => Promise<string | null>;

export function isCounted(path: string): boolean {
  const name = baseName(path);
  const [, extension = ''] = /\.([^.]*)$/.exec(name) ?? [];
  const isOwn = !path.startsWith(`${REFERENCE_FOLDER}/`);
  return isOwn && !name.startsWith('.') && !BINARY_EXTENSIONS.has(extension.toLowerCase());
}

export const toCountedFile = (relativePath: string, modifiedAt: number): CountedFile => ({
  relativePath,
  name: baseName(relativePath),
  kind: classifyProjectFile(relativePath),
  modifiedAt,
  date: beijingDateOf(modifiedAt),
});

/** A file from a package without times bears the first one that its disk can tell. */
const FIRST_TIME = Date.UTC(1990);

/** For how many days a work has been growing, by the oldest of its files. */
export function daysByOldestFile(
  files: readonly Pick<CountedFile, 'modifiedAt'>[],
  today: string,
): DevelopmentDaysAlternate[] {
  const times = files.map(({ modifiedAt }) => modifiedAt).filter((time) => time >= FIRST_TIME);
  const oldest = times.reduce((time, other) => Math.min(time, other), Infinity);
  return times.length > 0 ? [{ source: '最早文件时间', days: developmentDays(oldest, today) }] : [];
}

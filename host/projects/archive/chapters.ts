import {
  countChapterWords,
  isTextChapterFileName,
  parseChapterName,
  sortChapterEntries,
} from '../../../lib/manuscript';
import type { ChapterIndexEntry, ProjectArchive } from '../../../shared/records/archive';

interface NamedFile {
  readonly name: string;
}

export const chapterOrder = <T extends NamedFile>(files: readonly T[]): T[] =>
  sortChapterEntries(files.filter(({ name }) => isTextChapterFileName(name)));

const indexEntry = ({ name }: NamedFile): ChapterIndexEntry => {
  const { number, title } = parseChapterName(name);
  return { number: number ?? 0, title };
};

/** The chapter list, and the last chapter as the one being written: only its text is needed. */
export function parseByFile(
  chapters: readonly NamedFile[],
  lastText: string,
): ProjectArchive['manuscript'] {
  const last = chapters.at(-1);
  if (!last) return undefined;
  return {
    chapter: { ...indexEntry(last), wordCount: countChapterWords(lastText) },
    chapterIndex: chapters.map(indexEntry),
  };
}

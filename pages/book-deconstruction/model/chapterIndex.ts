import { isRecord, listOf, parseJson, rawTextOf } from '../../../shared/jsonValues';

/** What the splitter writes beside the chapters of a book. */
export const CHAPTER_INDEX = '合并章节索引.json';

export interface IndexedChapter {
  readonly number: number;
  /** The line that it begins with. */
  readonly heading: string;
  readonly chars: number;
}

export function readChapterIndex(text: string): readonly IndexedChapter[] {
  const index = parseJson(text);
  const chapters = listOf(isRecord(index) ? index.chapters : undefined).filter(isRecord);
  return chapters.map(({ globalNo, heading, title, chars }) => ({
    number: Number(globalNo),
    heading: rawTextOf(heading) || rawTextOf(title),
    chars: Number(chars) || 0,
  }));
}
